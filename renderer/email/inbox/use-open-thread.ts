/** Which conversation is open: it stands in the address, so that a link can lead to it. */
import { useEffect, useRef } from "react";
import { useLocation, useNavigate } from "react-router";

export function useOpenThread() {
  const { search } = useLocation();
  const navigate = useNavigate();
  const openId = new URLSearchParams(search).get("thread");
  const open = (id: string | null) =>
    navigate({ search: id ? `thread=${encodeURIComponent(id)}` : "" }, { replace: true });

  // What was asked of the service ends later, when the user may read another one or have left the page.
  const latest = useRef<string | null>(null);
  useEffect(() => {
    latest.current = openId;
    return () => {
      latest.current = null;
    };
  }, [openId]);
  return {
    openId,
    open,
    /** Only if it is one of these, when they are given. */
    close(ids?: readonly string[]) {
      const now = latest.current;
      if (now !== null && (!ids || ids.includes(now))) open(null);
    },
  };
}
