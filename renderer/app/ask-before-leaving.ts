import { useEffect } from "react";
import { useBlocker, useNavigate } from "react-router";
import { hasUnsavedChanges, mayLeave } from "../ui/unsaved.ts";

export function useAskBeforeLeaving(): void {
  const navigate = useNavigate();
  // Compare only the paths, because some pages keep their view in the query.
  const blocker = useBlocker(
    ({ currentLocation, nextLocation }) =>
      currentLocation.pathname !== nextLocation.pathname && hasUnsavedChanges(),
  );
  useEffect(() => {
    if (blocker.state !== "blocked") return;
    mayLeave().then((leaves) => (leaves ? blocker.proceed() : blocker.reset()));
  }, [blocker]);

  useEffect(() => {
    const closeOrReload = (event: Event) => {
      if (hasUnsavedChanges()) event.preventDefault();
    };
    // Notifications and the tray open pages without the router.
    const fromShell = (event: Event) => {
      event.preventDefault();
      navigate((event as CustomEvent<string>).detail.replace(/^#/, ""));
    };
    window.addEventListener("beforeunload", closeOrReload);
    window.addEventListener("shell:go", fromShell);
    return () => {
      window.removeEventListener("beforeunload", closeOrReload);
      window.removeEventListener("shell:go", fromShell);
    };
  }, [navigate]);
}
