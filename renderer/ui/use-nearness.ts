/** Whether an element is visible or nearly so, to render or load it only then. */
import { type RefObject, useEffect, useRef, useState } from "react";

interface Nearness {
  /** Pixels. */
  within?: number;
  /** Turns false again when the element is far away. */
  leaves?: boolean;
}

export function useNearness<E extends Element>({
  within = 300,
  leaves = false,
}: Nearness = {}): {
  ref: RefObject<E | null>;
  isNear: boolean;
} {
  const ref = useRef<E>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    // `scrollMargin` is for scrolling areas inside the window.
    const margins = { rootMargin: `${within}px`, scrollMargin: `${within}px` };
    const observer = new IntersectionObserver((entries) => {
      const isIntersecting = entries.at(-1)?.isIntersecting ?? false;
      if (isIntersecting || leaves) setNear(isIntersecting);
    }, margins);
    if (ref.current) observer.observe(ref.current);
    return () => observer.disconnect();
  }, [within, leaves]);
  return { ref, isNear };
}
