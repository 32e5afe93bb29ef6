/**
 * A drawn part of the letter, shut off from the program: no rule of one reaches the other, nothing of it can be pressed or
 * focused, and it draws within its own box only.
 */
import { memo, useLayoutEffect, useRef } from "react";

export const Drawn = memo(function Drawn({ html }: { html: string }) {
  const host = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!host.current) return;
    const root = host.current.shadowRoot ?? host.current.attachShadow({ mode: "open" });
    root.innerHTML = html;
  }, [html]);
  return (
    <div ref={host} inert className="pointer-events-none relative [contain:layout_paint_style]" />
  );
});
