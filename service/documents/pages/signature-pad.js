// <signature-pad>: an area to draw on. `strokes` holds the lines, each as x, y, x, y… Each new line fires an "input"
// event.

const PEN = { lineWidth: 2.5, lineCap: "round", lineJoin: "round", strokeStyle: "#14213d" };

class SignaturePad extends HTMLElement {
  constructor() {
    super();
    this.strokes = [];
    this.onpointerdown = (event) => {
      event.preventDefault();
      this.setPointerCapture(event.pointerId);
      this.line = [];
      this.strokes.push(this.line);
      this.add(event);
    };
    this.onpointermove = (event) => this.line && this.add(event);
    this.onpointerup = this.onpointercancel = () => {
      this.line = undefined;
      this.dispatchInput();
    };
  }

  add(event) {
    const { left, top } = this.getBoundingClientRect();
    const tenth = (number) => Math.round(number * 10) / 10;
    this.line.push(tenth(event.clientX - left), tenth(event.clientY - top));
    this.draw();
  }

  clear() {
    this.strokes = [];
    this.draw();
    this.dispatchInput();
  }

  dispatchInput() {
    this.dispatchEvent(new Event("input", { bubbles: true }));
  }

  draw() {
    if (!this.firstChild) this.append(document.createElement("canvas"));
    const canvas = this.firstChild;
    const ratio = Math.min(devicePixelRatio || 1, 3);
    canvas.width = this.clientWidth * ratio;
    canvas.height = this.clientHeight * ratio;
    const pen = Object.assign(canvas.getContext("2d"), PEN);
    pen.scale(ratio, ratio);
    for (const line of this.strokes) {
      pen.beginPath();
      for (let at = 0; at < line.length; at += 2) pen.lineTo(line[at], line[at + 1]);
      // A dot is a line with one point, which wouldn't be visible.
      if (line.length === 2) pen.lineTo(line[0] + 0.1, line[1]);
      pen.stroke();
    }
  }
}

customElements.define("signature-pad", SignaturePad);
