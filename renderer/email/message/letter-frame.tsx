/** Shows a letter as it was designed, in a frame where it can neither run anything nor reach the page around it. */
import { useEffect, useRef } from "react";
import { letterDocument } from "./letter-html.ts";

interface LetterFrameProps {
  sanitized: string;
  imagesAllowed: boolean;
}

const LOWEST = 120;
const HIGHEST = 2000;
/** For the bar of a letter that is wider than its frame. */
const BELOW = 16;

export function LetterFrame({ sanitized, imagesAllowed }: LetterFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);

  function fit() {
    const body = frame.current?.contentDocument?.body;
    if (!frame.current || !body) return;
    const height = Math.min(HIGHEST, Math.max(LOWEST, body.scrollHeight + BELOW));
    frame.current.style.height = `${height}px`;
  }
  useEffect(() => {
    if (!frame.current) return;
    let width = 0;
    const watcher = new ResizeObserver(([entry]) => {
      const now = entry?.contentRect.width ?? 0;
      if (now !== width) fit();
      width = now;
    });
    watcher.observe(frame.current);
    return () => watcher.disconnect();
  });

  return (
    <iframe
      // The pictures of a letter that is shown already would stay away.
      key={String(imagesAllowed)}
      ref={frame}
      title="Email body"
      sandbox="allow-same-origin allow-popups"
      srcDoc={letterDocument(sanitized, imagesAllowed)}
      onLoad={() => {
        fit();
        frame.current?.contentDocument?.addEventListener("click", openOutside);
      }}
      style={{ height: LOWEST }}
      className="block w-full border-0 [color-scheme:light]"
    />
  );
}

/** What the frame opens itself would inherit its locks. In the program's own window the links are followed already. */
function openOutside(event: MouseEvent): void {
  const link = (event.target as Element).closest<HTMLAnchorElement>("a[href], area[href]");
  if (!link || event.defaultPrevented) return;
  event.preventDefault();
  if (link.origin !== location.origin) window.open(link.href, "_blank", "noopener");
}
