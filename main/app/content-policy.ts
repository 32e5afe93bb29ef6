/** Says from where the page may load, and where it may connect. */

/** Twilio's hosts are for calls, the others for statistics of how the program is used. */
const CONNECTIONS = [
  "https://*.twilio.com",
  "wss://*.twilio.com",
  "https://us.i.posthog.com",
  "https://us.posthog.com",
];

/** The development server adds scripts to the page, and uses a socket of its own. */
export function contentPolicy(development: boolean): string {
  const sources = {
    "default-src": ["'self'"],
    // Drawing scanned PDFs needs WebAssembly. This doesn't allow `eval`.
    "script-src": ["'self'", "'wasm-unsafe-eval'", ...(development ? ["'unsafe-inline'"] : [])],
    "style-src": ["'self'", "'unsafe-inline'"],
    "img-src": ["'self'", "data:", "blob:", "https:"],
    "media-src": ["'self'", "blob:", "mediastream:"],
    "connect-src": ["'self'", ...CONNECTIONS, ...(development ? ["ws://127.0.0.1:*"] : [])],
    "object-src": ["'none'"],
    "base-uri": ["'none'"],
    "frame-ancestors": ["'none'"],
  };
  return Object.entries(sources)
    .map(([name, list]) => `${name} ${list.join(" ")}`)
    .join("; ");
}
