// <signature-input>: a typed or drawn signature. `value` is a text or has `strokes`; `usual` is the suggested text.

import { element } from "./signing-fields.js";

class SignatureInput extends HTMLElement {
  connectedCallback() {
    if (this.firstChild) return;
    const { strokes } = this.initialValue;
    this.isDrawn = Boolean(strokes);
    this.pad = element("signature-pad", { strokes: strokes ? strokes.slice() : [] });
    this.typed = element("input", { className: "written", maxLength: 100, autocomplete: "off" });
    this.typed.value = strokes ? this.usual : this.initialValue;
    this.typed.setAttribute("aria-label", this.label);
    this.tabs = ["Type", "Draw"].map((words, at) => button(words, () => this.choose(at === 1)));
    this.clearButton = button("Clear", () => this.pad.clear());
    const toolbar = element("div", { className: "ways" });
    toolbar.append(...this.tabs, this.clearButton);
    this.append(toolbar, this.typed, this.pad);
  }

  set value(value) {
    this.initialValue = value;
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
    this.clearButton.hidden = !isDrawn;
    for (const [at, tab] of this.tabs.entries()) {
      tab.setAttribute("aria-pressed", isDrawn === (at === 1));
    }
    if (isDrawn) this.pad.draw();
    else this.typed.focus();
  }
}

function button(textContent, onclick) {
  return element("button", { type: "button", className: "plain", textContent, onclick });
}

customElements.define("signature-input", SignatureInput);
