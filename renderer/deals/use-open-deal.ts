/** The deal in the drawer: the one that was opened last, on the page or by its own address. */
import { useCallback, useState } from "react";
import { useNavigate, useParams } from "react-router";
import type { Deal } from "../../domain/api/deals.ts";

interface Opened {
  id?: string;
  byRoute: boolean;
}

/** `shown` are the deals of the pipeline in sight, `all` those of every pipeline. */
export function useOpenDeal(shown: readonly Deal[], all: readonly Deal[]) {
  const { id: routeId } = useParams();
  const navigate = useNavigate();
  const [followed, setFollowed] = useState(routeId);
  const [opened, setOpened] = useState<Opened>({ id: routeId, byRoute: true });
  if (followed !== routeId) {
    setFollowed(routeId);
    setOpened({ id: routeId, byRoute: true });
  }
  const open = useCallback(({ id }: Deal) => setOpened({ id, byRoute: false }), []);
  return {
    // Once open, a deal stays in the drawer while it goes to another pipeline.
    openDeal: (opened.byRoute ? shown : all).find(({ id }) => id === opened.id),
    open,
    close() {
      setOpened({ byRoute: false });
      if (routeId) navigate("/deals", { replace: true });
    },
  };
}
