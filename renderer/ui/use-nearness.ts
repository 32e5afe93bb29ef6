/** Whether an element has come close to what is in sight, for what is drawn or loaded only then. */
import { type RefObject, useEffect, useRef, useState } from "react";

export function useNearness<E extends Element>(): { ref: RefObject<E | null>; isNear: boolean } {
  const ref = useRef<E>(null);
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    // Also of what scrolls inside the window.
    const margins = { rootMargin: "300px", scrollMargin: "300px" };
    const observer = new IntersectionObserver(([entry]) => {
      if (entry?.isIntersecting) setNear(true);
    }, margins);
    if (ref.current) observer.observe(ref.current);
    return () => observer.disconnect();
  }, []);
  return { ref, isNear };
}
