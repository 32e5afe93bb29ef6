/** A word in the route that makes the page do something once, and is taken away at once. */
import { useEffect, useRef } from "react";
import { useSearchParams } from "react-router";
import { OWN_CHANGE } from "./view-in-route.ts";

export function useOneShot(name: string, act: (value: string) => void): void {
  const [query, setQuery] = useSearchParams();
  const latest = useRef(act);
  latest.current = act;
  const value = query.get(name);
  useEffect(() => {
    if (value === null) return;
    latest.current(value);
    const rest = new URLSearchParams(query);
    rest.delete(name);
    setQuery(rest, OWN_CHANGE);
  }, [value]);
}
