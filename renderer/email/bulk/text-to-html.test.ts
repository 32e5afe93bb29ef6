import { expect, test } from "vitest";
import { plainTextToEmailHtml } from "./text-to-html.ts";

test.each([
  ["Hi\n\nbye", "<div>Hi</div><div>&nbsp;</div><div>bye</div>"],
  ['a < b & "c"', '<div>a &lt; b &amp; "c"</div>'],
  [
    'see https://a.test/?x=1&y="><script> now',
    '<div>see <a href="https://a.test/?x=1&amp;y=">https://a.test/?x=1&amp;y=</a>"&gt;&lt;script&gt; now</div>',
  ],
  [
    "(more at https://a.test/b.html).",
    '<div>(more at <a href="https://a.test/b.html">https://a.test/b.html</a>).</div>',
  ],
  // The service escapes the text of placeholders when it fills them in.
  ["{{company|you & yours}} {{<b>}}", "<div>{{company|you & yours}} {{&lt;b&gt;}}</div>"],
])("%j is converted to HTML", (text, html) => {
  expect(plainTextToEmailHtml(text)).toContain(`1.5">${html}</body></html>`);
});
