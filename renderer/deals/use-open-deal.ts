/** The address names the deal in the drawer. So "Back" closes the drawer, and links can open a deal. */
import { useCallback, useRef } from "react";
import { useLocation, useNavigate, useParams } from "react-router";
import type { Deal } from "../../domain/api/deals.ts";

/** The state of links that open the drawer from the list of deals. */
export const FROM_BOARD = { own: true, fromBoard: true };

/**
 * Expects the deals of all pipelines, so that links work for each of them, and the drawer stays open when a deal moves
 * to another pipeline.
 */
export function useOpenDeal(deals: readonly Deal[]) {
  const { id: openId } = useParams();
  const { search, state } = useLocation();
  const navigate = useNavigate();
  // Read from a ref, so that `open` stays the same function and the cards aren't rendered again when the address
  // changes.
  const latest = useRef({ search, openId });
  latest.current = { search, openId };
  const open = useCallback(
    ({ id }: Deal) => {
      const { search, openId } = latest.current;
      if (id === openId) return;
      navigate(`/deals/${id}${search}`, { state: FROM_BOARD });
    },
    [navigate],
  );
  return {
    openDeal: deals.find(({ id }) => id === openId),
    open,
    close: () => (state?.fromBoard ? navigate(-1) : navigate("/deals", { replace: true })),
  };
}
