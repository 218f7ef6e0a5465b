import type { IncomingMessage, ServerResponse } from 'node:http'
import { readFile, stat } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'
import { headersFor } from './headers'
import { send } from './http'

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.wasm': 'application/wasm',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.pdf': 'application/pdf',
}

/** As the build has written them. */
const headersOf = async (appDir: string): Promise<Record<string, string>> =>
  readFile(join(appDir, 'headers.json'), 'utf8').then((text) => JSON.parse(text) as Record<string, string>, () => headersFor())

/** Sends a file of the built app, or a folder's index page with and without the closing slash. */
export async function sendPage(request: IncomingMessage, response: ServerResponse, appDir: string, pathname: string): Promise<void> {
  const file = await findFile(appDir, pathname)
  if (!file) return send(request, response, 404, { 'Content-Type': 'text/plain; charset=utf-8' }, Buffer.from('Not found'))
  const headers = {
    ...(await headersOf(appDir)),
    'Content-Type': types[extname(file.path)] ?? 'application/octet-stream',
    // The build names the files of this folder by their content.
    'Cache-Control': pathname.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache',
    'ETag': file.tag,
  }
  // With the build's headers too: what the browser has kept may be older than they are.
  if (request.headers['if-none-match'] === file.tag) return void response.writeHead(304, headers).end()
  await send(request, response, 200, headers, await readFile(file.path))
}

async function findFile(appDir: string, pathname: string): Promise<{ path: string; tag: string } | null> {
  const root = resolve(appDir)
  const path = resolve(root, '.' + decode(pathname))
  if (path !== root && !path.startsWith(root + sep)) return null
  for (const candidate of [path, join(path, 'index.html')]) {
    const found = await stat(candidate).catch(() => null)
    if (found?.isFile()) return { path: candidate, tag: `"${found.size.toString(36)}-${found.mtimeMs.toString(36)}"` }
  }
  return null
}

function decode(pathname: string): string {
  try {
    const path = decodeURIComponent(pathname)
    return path.includes('\0') ? '/' : path
  } catch {
    return '/'
  }
}
