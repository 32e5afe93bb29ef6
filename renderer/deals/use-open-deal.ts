/** The deal in the drawer: the one that was opened last, on the page or by its own address. */
import { useCallback, useState } from "react";
import { useNavigate, useParams } from "react-router";
import type { Deal } from "../../domain/api/deals.ts";

/** Of all pipelines: a link leads to its deal wherever that is, and a deal stays open while it goes to another one. */
export function useOpenDeal(deals: readonly Deal[]) {
  const { id: routeId } = useParams();
  const navigate = useNavigate();
  const [followed, setFollowed] = useState(routeId);
  const [openId, setOpenId] = useState(routeId);
  if (followed !== routeId) {
    setFollowed(routeId);
    setOpenId(routeId);
  }
  const open = useCallback(({ id }: Deal) => setOpenId(id), []);
  return {
    openDeal: deals.find(({ id }) => id === openId),
    open,
    close() {
      setOpenId(undefined);
      if (routeId) navigate("/deals", { replace: true });
    },
  };
}
