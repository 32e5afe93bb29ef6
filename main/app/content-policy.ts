/** Where the page may load from and connect to. */

/** Calls run over the provider's own hosts; the other two take the reports on how the product is used. */
const CONNECTIONS = [
  "https://*.twilio.com",
  "wss://*.twilio.com",
  "https://us.i.posthog.com",
  "https://us.posthog.com",
];

/** A development server puts code into the page itself, and reports changes over a socket of its own. */
export function contentPolicy(development: boolean): string {
  const sources = {
    "default-src": ["'self'"],
    // What draws scanned PDFs is compiled; code in a text still never runs.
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
