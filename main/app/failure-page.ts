/** The window shows this page if the program can't start, or while it is updated. */
import { html } from "../io/record-pdf/format.ts";

const FAILED = "Halvery couldn't start";

export const failurePage = (message: string): Response =>
  new Response(notePage(message), { headers: { "content-type": "text/html; charset=utf-8" } });

export function notePage(message: string, heading = FAILED): string {
  const lines = message.split("\n").map((line) => html`<p>${line}</p>`);
  const page = html`<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>Halvery CRM</title><link rel="icon" href="/icon.svg"><style>
  :root { color-scheme: light dark; }
  body { display: grid; place-content: center; min-height: 100vh; margin: 0; padding: 24px; box-sizing: border-box;
    background: light-dark(#f1ede8, #131110); color: light-dark(#231e1a, #f4f0ec); font: 15px/1.5 system-ui, sans-serif; }
  main { max-width: 560px; padding: 32px; border-radius: 8px; background: light-dark(#fff, #1b1917); overflow-wrap: anywhere; }
  h1 { margin: 0 0 12px; font-size: 20px; }
  p { margin: 8px 0 0; }
</style></head>
<body><main><h1>${heading}</h1>${lines}</main></body>
</html>`;
  return page.html;
}
