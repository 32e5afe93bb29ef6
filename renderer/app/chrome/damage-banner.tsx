/** Tells of damage in the file of the account's records, which the service finds some time after a start. */
import { TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { bridge } from "../../api/forward.ts";
import { Banner } from "./banner.tsx";

const FIRST_LOOK = 30_000;
const NEXT_LOOKS = 5 * 60_000;

export function DamageBanner() {
  const [damage, setDamage] = useState<string>();

  useEffect(() => {
    const look = () =>
      void bridge.auth
        .getActiveSession()
        .then((session) => session && setDamage(session.user.records_damage))
        .catch(() => {});
    const first = setTimeout(look, FIRST_LOOK);
    const next = setInterval(look, NEXT_LOOKS);
    return () => {
      clearTimeout(first);
      clearInterval(next);
    };
  }, []);

  if (!damage) return null;
  return (
    <Banner look="danger">
      <TriangleAlert size={16} className="mt-0.5 shrink-0 text-danger" />
      <p className="wrap-anywhere min-w-0 flex-1">{damage}</p>
    </Banner>
  );
}
