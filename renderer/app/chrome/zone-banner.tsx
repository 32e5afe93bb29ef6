/** Warns if this computer is in another time zone than the account, because customers see the times of the account. */
import { Clock } from "lucide-react";
import { useSyncExternalStore } from "react";
import { Link } from "react-router";
import { differingZone, onZoneChange } from "../../api/whole-days.ts";
import { Banner } from "./banner.tsx";

export function ZoneBanner() {
  const zone = useSyncExternalStore(subscribe, differingZone);
  if (!zone) return null;
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return (
    <Banner look="warning">
      <Clock size={16} className="shrink-0 text-second" />
      <p className="min-w-0 flex-1">
        You see the hours of {cityOf(here)}. Your business goes by those of {cityOf(zone)}.{" "}
        <Link to="/settings/general" className="font-medium underline">
          Change them only if it has moved
        </Link>
      </p>
    </Banner>
  );
}

/** Returns "Berlin" for "Europe/Berlin". */
const cityOf = (zone: string) => zone.replace(/^.*\//, "").replaceAll("_", " ");

/** Also checks on each focus of the window, because a computer may travel while the program runs. */
function subscribe(change: () => void): () => void {
  const end = onZoneChange(change);
  window.addEventListener("focus", change);
  return () => {
    end();
    window.removeEventListener("focus", change);
  };
}
