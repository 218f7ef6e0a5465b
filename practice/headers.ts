/**
 * What a host sends with every page: the app needs no script, picture or page from anywhere else, and no other page may show it in a frame.
 * The practice's server may have an address of its own. The build writes them to `headers.json`.
 */
export const headersFor = (server?: string): Record<string, string> => ({
  'Content-Security-Policy': [
    "default-src 'self'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data:",
    `connect-src 'self'${server ? ` ${new URL(server).origin}` : ''}`,
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'none'",
  ].join('; '),
})
