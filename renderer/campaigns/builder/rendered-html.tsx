/**
 * Draws a part of the email in a shadow root, so that its styles and those of the program don't affect each other.
 * Nothing in it can be clicked or focused, and it can't draw outside of its own box.
 */
import { memo, useLayoutEffect, useRef } from "react";

export const RenderedHtml = memo(function RenderedHtml({ html }: { html: string }) {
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
