/** Problems that only the user can fix, such as a refused login or a campaign that has stopped. */
import { TriangleAlert } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { StoppedConnection } from "../../domain/api/dashboard.ts";
import { SecondaryButton } from "../ui/button.tsx";
import { Callout } from "../ui/page.tsx";

/** One refused key may stop many campaigns and workflows, and the cards below should stay in view. */
const MAX_SHOWN = 4;

export function ProblemNotices({ stopped }: { stopped: readonly StoppedConnection[] }) {
  const [showsAll, setShowsAll] = useState(false);
  const isLong = !showsAll && stopped.length > MAX_SHOWN;
  const shown = isLong ? stopped.slice(0, MAX_SHOWN - 1) : stopped;
  return (
    <ul aria-label="What has stopped" className="mt-5 flex flex-col gap-2 empty:hidden">
      {shown.map(({ what, why, section, page }) => (
        <li key={what + page?.path}>
          <Callout
            icon={TriangleAlert}
            tone="danger"
            title={what}
            body={why}
            action={
              <Link to={page?.path ?? `/settings/${section}`} className="font-medium underline">
                {page?.label ?? "Open settings"}
              </Link>
            }
          />
        </li>
      ))}
      {isLong && (
        <li>
          <SecondaryButton onClick={() => setShowsAll(true)}>
            Show {stopped.length - shown.length} more
          </SecondaryButton>
        </li>
      )}
    </ul>
  );
}
