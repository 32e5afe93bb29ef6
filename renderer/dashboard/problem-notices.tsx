/** Problems that only the user can fix, such as a refused login. */
import { TriangleAlert } from "lucide-react";
import { Link } from "react-router";
import type { StoppedConnection } from "../../domain/api/dashboard.ts";
import { Callout } from "../ui/page.tsx";

export const ProblemNotices = ({ stopped }: { stopped: readonly StoppedConnection[] }) => (
  <ul aria-label="What has stopped" className="mt-5 flex flex-col gap-2 empty:hidden">
    {stopped.map(({ what, why, section }) => (
      <li key={what}>
        <Callout
          icon={TriangleAlert}
          tone="danger"
          title={what}
          body={why}
          action={
            <Link to={`/settings/${section}`} className="font-medium underline">
              Open settings
            </Link>
          }
        />
      </li>
    ))}
  </ul>
);
