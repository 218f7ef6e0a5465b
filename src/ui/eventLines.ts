export function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  fields: Partial<HTMLElementTagNameMap[K]>,
  ...children: Node[]
): HTMLElementTagNameMap[K] {
  const made = Object.assign(document.createElement(tag), fields)
  made.append(...children)
  return made
}

/** What a calendar's lists of days show of an event: its time at the left, its title above the rest. */
export const eventLines = (time: string, title: string, ...rest: Node[]): { domNodes: Node[] } => ({
  domNodes: [
    element('div', { className: 'event-time', textContent: time }),
    element('div', { className: 'event-lines' }, element('strong', { textContent: title }), ...rest),
  ],
})
