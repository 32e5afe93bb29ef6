/** Whether an element has come close to what is in sight, for what is drawn or loaded only then. */
import { type RefObject, useEffect, useRef, useState } from "react";

interface Nearness {
  /** In pixels. */
  within?: number;
  /** Whether it also tells that the element is far again. */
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
    // Also of what scrolls inside the window.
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
