/** Reads from the address which conversation is open, so that links can lead to it. */
import { useEffect, useRef } from "react";
import { useLocation, useNavigate } from "react-router";

export function useOpenThread() {
  const { search } = useLocation();
  const navigate = useNavigate();
  const openId = new URLSearchParams(search).get("thread");
  const open = (id: string | null) =>
    navigate({ search: id ? `thread=${encodeURIComponent(id)}` : "" }, { replace: true });

  // When a request ends, the user may have opened another conversation or left the page. So `close` needs the latest
  // id.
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
    /** With `ids`, closes the conversation only if it is one of these. */
    close(ids?: readonly string[]) {
      const now = latest.current;
      if (now !== null && (!ids || ids.includes(now))) open(null);
    },
  };
}
