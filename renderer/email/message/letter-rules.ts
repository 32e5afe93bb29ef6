/** The style sheets of a letter, without the rules over which a browser would think for minutes. */

/** What compares each element with all others. No other mail program knows most of it. */
const SLOW = /~(?!=)|:has\(|:nth-[\w-]+\([^()]*\bof\b/i;

export function quickRules(css: string): string {
  try {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    dropSlow(sheet);
    const rules = Array.from(sheet.cssRules, (rule) => rule.cssText);
    // What was written as a sign in disguise comes out as itself, and must not end the sheet.
    return rules.join("\n").replaceAll("<", "\\3c ");
  } catch {
    // Nested without end.
    return "";
  }
}

function dropSlow(list: CSSStyleSheet | CSSGroupingRule): void {
  for (let at = list.cssRules.length - 1; at >= 0; at--) {
    const rule = list.cssRules[at];
    const isSlow = rule instanceof CSSStyleRule && SLOW.test(rule.selectorText);
    // Nothing moves for ever.
    if (isSlow || rule instanceof CSSKeyframesRule) list.deleteRule(at);
    else if (rule && "cssRules" in rule) dropSlow(rule as CSSGroupingRule);
  }
}
