/** Shows the HTML of an email in a frame, where it can't run scripts or reach the page. */
import { useEffect, useRef, useState } from "react";
import { frameDocument } from "./sanitize.ts";

interface EmailFrameProps {
  sanitized: string;
  pictures: readonly Blob[];
  imagesAllowed: boolean;
}

export function EmailFrame({ sanitized, pictures, imagesAllowed }: EmailFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const height = useRef(MIN_HEIGHT);
  const [html, setHtml] = useState("");
  useEffect(() => {
    const addresses = pictures.map((picture) => URL.createObjectURL(picture));
    setHtml(frameDocument(sanitized, addresses, imagesAllowed));
    return () => addresses.forEach(URL.revokeObjectURL);
  }, [sanitized, pictures, imagesAllowed]);
  useEffect(() => {
    const element = frame.current;
    if (!element || !html) return;
    return whenBodyExists(element, (body) => {
      body.addEventListener("click", openLink);
      body.addEventListener("auxclick", openLink);
      body.addEventListener("keydown", (event) => {
        // Ctrl+A selects the text of the email, not of the page.
        const isSelectAll = event.key === "a" && (event.ctrlKey || event.metaKey);
        if (!isSelectAll && !element.dispatchEvent(new KeyboardEvent("keydown", event))) {
          event.preventDefault();
        }
      });
      // The page needs these events to close open menus, and to know that the user is there.
      for (const type of ["pointerdown", "pointermove"] as const) {
        body.addEventListener(type, (event) =>
          element.dispatchEvent(new PointerEvent(type, event)),
        );
      }
      return fitHeight(element, body, height);
    });
  }, [html]);
  if (!html) return <div style={{ height: height.current }} />;
  return (
    <iframe
      // Without a new `key`, each email would add a step to the browser's history.
      key={html}
      ref={frame}
      title="Email body"
      sandbox="allow-same-origin allow-popups"
      srcDoc={html}
      style={{ height: height.current }}
      className="block w-full border-0 [color-scheme:light]"
    />
  );
}

const MIN_HEIGHT = 120;
const MAX_HEIGHT = 2000;
/** Room for the scroll bar of an email that is wider than its frame. */
const SCROLL_BAR_HEIGHT = 16;

/** Calls `start` as soon as the frame has content. Its `load` event would wait for the last picture. */
function whenBodyExists(
  frame: HTMLIFrameElement,
  start: (body: HTMLElement) => () => void,
): () => void {
  let next = 0;
  let stop: (() => void) | undefined;
  function check() {
    const content = frame.contentDocument;
    if (content?.URL === "about:srcdoc" && content.body) stop = start(content.body);
    else next = requestAnimationFrame(check);
  }
  check();
  return () => {
    cancelAnimationFrame(next);
    stop?.();
  };
}

/**
 * Makes the frame as high as its content. It only shrinks when its width changes. Otherwise, an email that is as high
 * as its frame would make it shrink and grow for ever.
 */
function fitHeight(
  frame: HTMLIFrameElement,
  body: HTMLElement,
  height: { current: number },
): () => void {
  let width = 0;
  const set = (next: number) => {
    height.current = next;
    frame.style.height = `${next}px`;
  };
  const watcher = new ResizeObserver(() => {
    if (frame.clientWidth !== width) set(MIN_HEIGHT);
    width = frame.clientWidth;
    const needed = Math.min(MAX_HEIGHT, body.scrollHeight + SCROLL_BAR_HEIGHT);
    if (body.scrollHeight > frame.clientHeight && needed > height.current) set(needed);
  });
  watcher.observe(frame);
  watcher.observe(body);
  return () => watcher.disconnect();
}

/** Lets the page open links, because a window opened by the frame would inherit its restrictions. */
function openLink(event: MouseEvent): void {
  const link = (event.target as Element).closest<HTMLAnchorElement>("a[href], area[href]");
  if (!link || event.defaultPrevented || event.button > 1) return;
  event.preventDefault();
  if (link.origin !== location.origin) window.open(link.href, "_blank", "noopener");
}
