/** Reads the page's files from a folder, or from a development server. */
import { readFile } from "node:fs/promises";
import { extname, join, normalize, sep } from "node:path";
import { LATE_SCRIPT, PAGE_SCRIPT } from "./page-script.ts";

/** Returns the requested file, or null. */
export type PageSource = (url: URL) => Promise<Response | null>;

export function filesFrom(folder: string): PageSource {
  return async ({ pathname }) => {
    const path = pathname === "/" ? "/index.html" : decodeURIComponent(pathname);
    const file = normalize(join(folder, path));
    if (!file.startsWith(folder + sep)) return null;
    const content = await readFile(file).catch(() => null);
    if (!content) return null;
    const type = TYPES[extname(file)] ?? "application/octet-stream";
    if (type === TYPES[".html"]) return page(content.toString());
    // The names of built files contain a hash of their content.
    const cache = path.startsWith("/assets/") ? "max-age=31536000, immutable" : "no-cache";
    return new Response(content, { headers: { "content-type": type, "cache-control": cache } });
  };
}

export function filesOfServer(address: string): PageSource {
  return async ({ pathname, search }) => {
    const response = await fetch(new URL(pathname + search, address), {
      headers: { accept: pathname === "/" ? "text/html" : "*/*" },
    });
    const type = response.headers.get("content-type") ?? "";
    if (type.startsWith("text/html")) return page(await response.text());
    return new Response(response.body, {
      status: response.status,
      headers: { "content-type": type, "cache-control": "no-store" },
    });
  };
}

/** Marks the page as part of the desktop program, and adds the shell's scripts before its own. */
function page(html: string): Response {
  const marked = html
    .replace(/<html\b/i, '<html data-host="desktop"')
    .replace(
      /<head\b[^>]*>/i,
      (head) =>
        `${head}<script src="${PAGE_SCRIPT}"></script><script async src="${LATE_SCRIPT}"></script>`,
    );
  return new Response(marked, {
    headers: { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" },
  });
}

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".txt": "text/plain; charset=utf-8",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
};
