/** The deal in the drawer is the one that the address names: so Back closes it, and a link leads to it. */
import { useCallback, useRef } from "react";
import { useLocation, useNavigate, useParams } from "react-router";
import type { Deal } from "../../domain/api/deals.ts";

/** For links that lead from the list of deals into the drawer. */
export const FROM_BOARD = { own: true, fromBoard: true };

/** Of all pipelines: a link leads to its deal wherever that is, and a deal stays open while it goes to another one. */
export function useOpenDeal(deals: readonly Deal[]) {
  const { id: openId } = useParams();
  const { search, state } = useLocation();
  const navigate = useNavigate();
  // The cards stay as they are while the address changes.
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
