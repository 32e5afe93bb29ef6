/** A query parameter that starts an action once, and is then removed from the address. */
import { useEffect, useRef } from "react";
import { useSearchParams } from "react-router";
import { OWN_CHANGE } from "./view-in-route.ts";

export function useQueryAction(name: string, act: (value: string) => void): void {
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
