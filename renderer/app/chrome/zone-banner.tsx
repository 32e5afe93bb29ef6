/** Says that the account's clock is another than that of this computer: customers are told other hours than show here. */
import { Clock } from "lucide-react";
import { useSyncExternalStore } from "react";
import { Link } from "react-router";
import { differingZone, onZoneChange } from "../../api/whole-days.ts";
import { Banner } from "./banner.tsx";

export function ZoneBanner() {
  const zone = useSyncExternalStore(hear, differingZone);
  if (!zone) return null;
  const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
  return (
    <Banner look="warning">
      <Clock size={16} className="shrink-0 text-second" />
      <p className="min-w-0 flex-1">
        You see the hours of {nameOf(here)}. Your business goes by those of {nameOf(zone)}.{" "}
        <Link to="/settings/general" className="font-medium underline">
          Change them only if it has moved
        </Link>
      </p>
    </Banner>
  );
}

/** "Europe/Berlin" as "Berlin". */
const nameOf = (zone: string) => zone.replace(/^.*\//, "").replaceAll("_", " ");

/** A computer may travel while the program runs. */
function hear(change: () => void): () => void {
  const end = onZoneChange(change);
  window.addEventListener("focus", change);
  return () => {
    end();
    window.removeEventListener("focus", change);
  };
}
