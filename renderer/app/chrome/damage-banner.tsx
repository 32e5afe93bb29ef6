/** The service finds a damaged database only some time after its start. */
import { TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { bridge } from "../../api/forward.ts";
import { Banner } from "./banner.tsx";

const FIRST_CHECK_AFTER_MS = 30_000;
const CHECK_EVERY_MS = 5 * 60_000;

export function DamageBanner() {
  const [damage, setDamage] = useState<string>();

  useEffect(() => {
    const check = () =>
      void bridge.auth
        .getActiveSession()
        .then((session) => session && setDamage(session.user.records_damage))
        .catch(() => {});
    const first = setTimeout(check, FIRST_CHECK_AFTER_MS);
    const next = setInterval(check, CHECK_EVERY_MS);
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
