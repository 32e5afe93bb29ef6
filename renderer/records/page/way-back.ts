/** From a record back to its list. */
import type { MouseEvent } from "react";
import { useLocation, useNavigate } from "react-router";

/** For whatever leads from a list to one of its records. */
export const FROM_LIST = { state: { fromList: true } };

/** A list that the record was opened from is there again as it was left, with its search and how far it was scrolled. */
export function useWayBack(list: string) {
  const navigate = useNavigate();
  const { state } = useLocation();
  const go = () => (state?.fromList ? navigate(-1) : navigate(list));
  return {
    go,
    link: {
      to: list,
      onClick(event: MouseEvent) {
        // With a key held, it opens elsewhere.
        if (event.ctrlKey || event.metaKey || event.shiftKey) return;
        event.preventDefault();
        go();
      },
    },
  };
}
