/** State of a page that is there again when the user comes back to it, also after a reload. */
import {
  type Dispatch,
  type RefObject,
  type SetStateAction,
  useEffect,
  useRef,
  useState,
} from "react";
import { useLocation } from "react-router";
import { whenSessionEnds } from "../../api/this-session.ts";

const STORED = "hv.kept";
const kept = new Map<string, unknown>(JSON.parse(sessionStorage.getItem(STORED) ?? "[]"));
whenSessionEnds(() => {
  kept.clear();
  sessionStorage.removeItem(STORED);
});

function keep(place: string, value: unknown): void {
  kept.set(place, value);
  sessionStorage.setItem(STORED, JSON.stringify([...kept]));
}

/**
 * What a notice or the tray opens is no return to the page as it was. The router gives all of these one key, so they get
 * their own before it looks.
 */
export function tellArrivalsApart(): void {
  addEventListener("popstate", ({ state }) => {
    if (state === null)
      history.replaceState({ usr: null, key: crypto.randomUUID(), idx: null }, "");
  });
}

/** The window's first pages all have the same key. */
export function usePlace(name: string): string {
  const { key, pathname } = useLocation();
  return `${key} ${pathname} ${name}`;
}

/** Each entry of the window's history has its own; a page opened anew begins with `first`. */
export function useKeptState<Value>(
  name: string,
  first: () => Value,
): [Value, Dispatch<SetStateAction<Value>>] {
  const place = usePlace(name);
  const [value, setValue] = useState<Value>(() =>
    kept.has(place) ? (kept.get(place) as Value) : first(),
  );
  useEffect(() => keep(place, value), [place, value]);
  return [value, setValue];
}

/** What was kept when the user left the page, if this is a return. */
export function useFormer<Value>(name: string): Value | undefined {
  const place = usePlace(name);
  return useState(() => kept.get(place) as Value | undefined)[0];
}

/** The same for what is shown without drawing anew, such as how far a list was scrolled. */
export function useKeptRef<Value>(name: string, first: Value): RefObject<Value> {
  const place = usePlace(name);
  const ref = useRef<Value>(kept.has(place) ? (kept.get(place) as Value) : first);
  useEffect(() => () => keep(place, ref.current), [place]);
  return ref;
}
