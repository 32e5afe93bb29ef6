/** Shows a letter as it was designed, in a frame where it can neither run anything nor reach the page around it. */
import { useEffect, useRef, useState } from "react";
import { letterDocument } from "./letter-html.ts";

interface LetterFrameProps {
  sanitized: string;
  /** Those that it holds itself. */
  pictures: readonly Blob[];
  imagesAllowed: boolean;
}

export function LetterFrame({ sanitized, pictures, imagesAllowed }: LetterFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const height = useRef(LOWEST);
  const [letter, setLetter] = useState("");
  useEffect(() => {
    const addresses = pictures.map((picture) => URL.createObjectURL(picture));
    setLetter(letterDocument(sanitized, addresses, imagesAllowed));
    return () => addresses.forEach(URL.revokeObjectURL);
  }, [sanitized, pictures, imagesAllowed]);
  useEffect(() => {
    const element = frame.current;
    if (!element || !letter) return;
    return watchLetter(element, (body) => {
      body.addEventListener("click", openOutside);
      body.addEventListener("auxclick", openOutside);
      body.addEventListener("keydown", (event) => {
        // All of the letter's text, not of the page.
        const isOwn = event.key === "a" && (event.ctrlKey || event.metaKey);
        if (!isOwn && !element.dispatchEvent(new KeyboardEvent("keydown", event))) {
          event.preventDefault();
        }
      });
      // Closes what lies open over the page, and shows that somebody is there.
      for (const sign of ["pointerdown", "pointermove"] as const) {
        body.addEventListener(sign, (event) =>
          element.dispatchEvent(new PointerEvent(sign, event)),
        );
      }
      return keepFitting(element, body, height);
    });
  }, [letter]);
  if (!letter) return <div style={{ height: height.current }} />;
  return (
    <iframe
      // Another letter in the same frame would be a step for the Back key.
      key={letter}
      ref={frame}
      title="Email body"
      sandbox="allow-same-origin allow-popups"
      srcDoc={letter}
      style={{ height: height.current }}
      className="block w-full border-0 [color-scheme:light]"
    />
  );
}

const LOWEST = 120;
const HIGHEST = 2000;
/** For the bar of a letter that is wider than its frame. */
const BELOW = 16;

/** Begins as soon as there is something to see: the frame has loaded only once its last picture has. */
function watchLetter(
  frame: HTMLIFrameElement,
  start: (body: HTMLElement) => () => void,
): () => void {
  let next = 0;
  let stop: (() => void) | undefined;
  function look() {
    const letter = frame.contentDocument;
    if (letter?.URL === "about:srcdoc" && letter.body) stop = start(letter.body);
    else next = requestAnimationFrame(look);
  }
  look();
  return () => {
    cancelAnimationFrame(next);
    stop?.();
  };
}

/** It grows with its letter. It shrinks only in another width, or a letter as high as its frame would never rest. */
function keepFitting(
  frame: HTMLIFrameElement,
  body: HTMLElement,
  height: { current: number },
): () => void {
  let width = 0;
  const set = (to: number) => {
    height.current = to;
    frame.style.height = `${to}px`;
  };
  const watcher = new ResizeObserver(() => {
    if (frame.clientWidth !== width) set(LOWEST);
    width = frame.clientWidth;
    const needed = Math.min(HIGHEST, body.scrollHeight + BELOW);
    if (body.scrollHeight > frame.clientHeight && needed > height.current) set(needed);
  });
  watcher.observe(frame);
  watcher.observe(body);
  return () => watcher.disconnect();
}

/** What the frame opens itself would inherit its locks. */
function openOutside(event: MouseEvent): void {
  const link = (event.target as Element).closest<HTMLAnchorElement>("a[href], area[href]");
  if (!link || event.defaultPrevented || event.button > 1) return;
  event.preventDefault();
  if (link.origin !== location.origin) window.open(link.href, "_blank", "noopener");
}
