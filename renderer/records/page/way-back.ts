/** Leads from a record back to its list. */
import type { MouseEvent } from "react";
import { useLocation, useNavigate } from "react-router";

/** For links from a list to its records. */
export const FROM_LIST = { state: { fromList: true } };

/**
 * If the record was opened from its list, goes back in the history, so that the list keeps its search and scroll
 * position.
 */
export function useWayBack(list: string) {
  const navigate = useNavigate();
  const { state } = useLocation();
  const go = () => (state?.fromList ? navigate(-1) : navigate(list));
  return {
    go,
    link: {
      to: list,
      onClick(event: MouseEvent) {
        // With one of these keys, the link opens in another window.
        if (event.ctrlKey || event.metaKey || event.shiftKey) return;
        event.preventDefault();
        go();
      },
    },
  };
}
