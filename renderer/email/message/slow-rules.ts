/** Removes CSS rules from an email that would keep the browser busy for minutes. */

/** Selectors that compare each element with all others. Few email programs support them, so emails hardly need them. */
const SLOW_SELECTOR = /~(?!=)|:has\(|:nth-[\w-]+\([^()]*\bof\b/i;

export function removeSlowRules(css: string): string {
  try {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(css);
    deleteSlowRules(sheet);
    const rules = Array.from(sheet.cssRules, (rule) => rule.cssText);
    // `cssText` contains escaped characters as such. Escape "<" again, or it could end the style element.
    return rules.join("\n").replaceAll("<", "\\3c ");
  } catch {
    // The rules are nested too deeply.
    return "";
  }
}

function deleteSlowRules(list: CSSStyleSheet | CSSGroupingRule): void {
  for (let i = list.cssRules.length - 1; i >= 0; i--) {
    const rule = list.cssRules[i];
    const isSlow = rule instanceof CSSStyleRule && SLOW_SELECTOR.test(rule.selectorText);
    // Animations are removed, too, because they may never end.
    if (isSlow || rule instanceof CSSKeyframesRule) list.deleteRule(i);
    else if (rule && "cssRules" in rule) deleteSlowRules(rule as CSSGroupingRule);
  }
}
