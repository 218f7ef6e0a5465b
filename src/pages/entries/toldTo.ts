import type { Component, ComponentOptions } from 'vue'

/** Of what is offered to fields, what they declare: the rest would stand on the page as attributes. */
export function toldTo(fields: Component, offered: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const { props: declared = {} } = fields as ComponentOptions
  return Object.fromEntries(Object.entries(offered).filter(([name]) => name in declared))
}
