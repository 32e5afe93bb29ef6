/** Keeps the state of a page for when the user comes back to it, or reloads it. */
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

const STORAGE_KEY = "hv.kept";
const kept = new Map<string, unknown>(JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? "[]"));
whenSessionEnds(() => {
  kept.clear();
  sessionStorage.removeItem(STORAGE_KEY);
});

function keep(key: string, value: unknown): void {
  kept.set(key, value);
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify([...kept]));
}

/**
 * Pages that are opened from a notification or the tray must not get old state. The router gives all of them the same
 * key, so this gives each its own key first.
 */
export function giveNewPagesOwnKeys(): void {
  addEventListener("popstate", ({ state }) => {
    if (state === null)
      history.replaceState({ usr: null, key: crypto.randomUUID(), idx: null }, "");
  });
}

/** Includes the path, because the first pages of the window share one key. */
export function useStateKey(name: string): string {
  const { key, pathname } = useLocation();
  return `${key} ${pathname} ${name}`;
}

/** Each entry of the browser history has its own state. A page that is newly opened starts with `first`. */
export function useKeptState<Value>(
  name: string,
  first: () => Value,
): [Value, Dispatch<SetStateAction<Value>>] {
  const key = useStateKey(name);
  const [value, setValue] = useState<Value>(() =>
    kept.has(key) ? (kept.get(key) as Value) : first(),
  );
  useEffect(() => keep(key, value), [key, value]);
  return [value, setValue];
}

/** Returns the kept value if the user came back to this page. */
export function useReturnedState<Value>(name: string): Value | undefined {
  const key = useStateKey(name);
  return useState(() => kept.get(key) as Value | undefined)[0];
}

/** Like `useKeptState`, but without rendering again, for things like the scroll position. */
export function useKeptRef<Value>(name: string, first: Value): RefObject<Value> {
  const key = useStateKey(name);
  const ref = useRef<Value>(kept.has(key) ? (kept.get(key) as Value) : first);
  useEffect(() => () => keep(key, ref.current), [key]);
  return ref;
}
