// <signature-input>: a signature, typed or drawn. `value` is a text or holds `strokes`; `usual` is what most would type.

import { element } from "./signing-fields.js";

class SignatureInput extends HTMLElement {
  connectedCallback() {
    if (this.firstChild) return;
    const { strokes } = this.given;
    this.isDrawn = Boolean(strokes);
    this.pad = element("signature-pad", { strokes: strokes ? strokes.slice() : [] });
    this.typed = element("input", { className: "written", maxLength: 100, autocomplete: "off" });
    this.typed.value = strokes ? this.usual : this.given;
    this.typed.setAttribute("aria-label", this.label);
    this.tabs = ["Type", "Draw"].map((words, at) => choice(words, () => this.choose(at === 1)));
    this.wipe = choice("Clear", () => this.pad.clear());
    const ways = element("div", { className: "ways" });
    ways.append(...this.tabs, this.wipe);
    this.append(ways, this.typed, this.pad);
  }

  set value(value) {
    this.given = value;
  }

  get value() {
    if (!this.isDrawn) return this.typed.value.trim();
    return this.pad.strokes.length > 0 ? { strokes: this.pad.strokes } : undefined;
  }

  begin() {
    this.choose(this.isDrawn);
  }

  choose(isDrawn) {
    this.isDrawn = isDrawn;
    this.typed.hidden = isDrawn;
    this.pad.hidden = !isDrawn;
    this.wipe.hidden = !isDrawn;
    for (const [at, tab] of this.tabs.entries()) {
      tab.setAttribute("aria-pressed", isDrawn === (at === 1));
    }
    if (isDrawn) this.pad.draw();
    else this.typed.focus();
  }
}

function choice(textContent, onclick) {
  return element("button", { type: "button", className: "plain", textContent, onclick });
}

customElements.define("signature-input", SignatureInput);
