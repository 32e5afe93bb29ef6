import { CircleCheck, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import type { ErrorBucket, FleetStatus, TenantSchemaStatus } from "../../domain/api/admin.ts";
import { apiClient } from "../api/client.ts";
import { Card, CardAction } from "../ui/card.tsx";
import { countOf } from "../ui/counts.ts";
import { dateInWords } from "../ui/dates.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { CardLoading } from "../ui/loading.tsx";
import { type Load, useLoad } from "../ui/use-load.ts";

export function SystemTab() {
  const errors = useLoad(() => apiClient.admin.errors(), []);
  const fleet = useLoad(() => apiClient.admin.fleetStatus(), []);
  return (
    <div className="flex flex-col gap-6">
      <StatusCard
        title="Error log"
        note="Every 5xx the API returned, by route, worst first. Quiet when healthy."
        load={errors}
      >
        {({ buckets }) => <ErrorLog buckets={buckets} />}
      </StatusCard>
      <StatusCard title="Fleet health" note="Is any tenant stuck on a migration." load={fleet}>
        {(status) => <Fleet status={status} />}
      </StatusCard>
      <Card title="Adding or removing admins" className="pb-4">
        <div className="px-4">
          <p className="text-second">
            This is intentionally not an in-app action. Whoever runs the service types one of these
            on its machine. The user sees this console after the next start of Halvery; taking it
            away holds at once.
          </p>
          <pre className="mt-3 overflow-x-auto rounded-md bg-quiet px-3 py-2 font-mono text-small">
            {"npm run service -- staff maya@shop.test\nnpm run service -- staff maya@shop.test off"}
          </pre>
        </div>
      </Card>
    </div>
  );
}

interface StatusCardProps<T> {
  title: string;
  note: string;
  load: Load<T>;
  children: (value: T) => ReactNode;
}

function StatusCard<T>({ title, note, load, children }: StatusCardProps<T>) {
  const isReading = load.state === "loading" || (load.state === "loaded" && load.refreshing);
  const error = load.state === "loading" ? undefined : load.error;
  return (
    <Card
      title={title}
      note={<span className="max-md:hidden">{note}</span>}
      action={
        <CardAction disabled={isReading} onClick={load.reload}>
          {isReading ? "Reading…" : "Refresh"}
        </CardAction>
      }
    >
      {load.state === "loading" && <CardLoading />}
      {error && (
        <FailureLine onRetry={load.reload} className="px-4 pb-4 text-danger">
          {error}
        </FailureLine>
      )}
      {load.state === "loaded" && !error && children(load.value)}
    </Card>
  );
}

const HealthyLine = ({ children }: { children: ReactNode }) => (
  <p className="flex items-center gap-2 border-line border-t px-4 py-3 text-second">
    <CircleCheck size={16} className="shrink-0 text-success" />
    {children}
  </p>
);

const HEAD_CLASS = "px-4 py-2 font-medium text-second text-small";
const MAX_COUNTED_USERS = 20;

function ErrorLog({ buckets }: { buckets: ErrorBucket[] }) {
  if (buckets.length === 0) {
    return <HealthyLine>No server errors recorded. Nothing to look at is the point.</HealthyLine>;
  }
  return (
    <div className="overflow-x-auto">
      <table className="w-full text-left">
        <thead>
          <tr className="border-line border-t">
            <th className={HEAD_CLASS}>Route</th>
            <th className={HEAD_CLASS}>Status</th>
            <th className={`${HEAD_CLASS} text-right`}>Count</th>
            <th className={`${HEAD_CLASS} text-right`}>Users</th>
            <th className={HEAD_CLASS}>Day</th>
          </tr>
        </thead>
        <tbody>
          {buckets.map(({ day, method, route, status, count, distinct_users, message }) => (
            <tr
              key={`${day} ${method} ${route} ${status}`}
              className="border-line border-t align-top [&>td]:px-4 [&>td]:py-2.5"
            >
              <td className="w-full">
                <span className="text-muted">{method}</span>{" "}
                <span className="wrap-anywhere font-medium">{route}</span>
                {message && <p className="wrap-anywhere text-second text-small">{message}</p>}
              </td>
              <td className="font-medium text-danger">{status}</td>
              <td className="text-right">{count.toLocaleString()}</td>
              <td
                className={distinct_users > 1 ? "text-right font-medium text-danger" : "text-right"}
              >
                {distinct_users >= MAX_COUNTED_USERS ? `${MAX_COUNTED_USERS}+` : distinct_users}
              </td>
              <td className="whitespace-nowrap">{day}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

const MAX_STUCK_ROWS = 20;

function Fleet({ status: { users, statuses } }: { status: FleetStatus }) {
  const stuck = statuses.filter(({ last_migration_error }) => last_migration_error);
  const outdated = statuses.filter(
    (tenant) => !tenant.schema_current && !tenant.last_migration_error,
  );
  const target = statuses[0]?.current_schema_version;
  return (
    <>
      {stuck.length === 0 && outdated.length === 0 && (
        <HealthyLine>
          {countOf(users, "tenant")}, each in a file of its own and at v{target}.
        </HealthyLine>
      )}
      {outdated.length > 0 && (
        <p className="border-line border-t px-4 py-3">
          {countOf(outdated.length, "tenant")} of {users.toLocaleString()} not at v{target} yet.
          They are brought up to date one after another.
        </p>
      )}
      {stuck.length > 0 && (
        <div className="border-line border-t px-4 py-3">
          <p className="flex items-center gap-2 font-semibold text-danger">
            <TriangleAlert size={16} className="shrink-0" />
            {countOf(stuck.length, "tenant")} stuck — retrying forever, will not recover on its own
          </p>
          <ul className="mt-2 flex flex-col gap-3">
            {stuck.slice(0, MAX_STUCK_ROWS).map((tenant) => (
              <StuckTenant key={tenant.user_id} tenant={tenant} />
            ))}
          </ul>
          {stuck.length > MAX_STUCK_ROWS && (
            <p className="mt-3 text-second">
              And {(stuck.length - MAX_STUCK_ROWS).toLocaleString()} more. So many at once usually
              have one reason, such as a disk that is full or gone.
            </p>
          )}
        </div>
      )}
    </>
  );
}

const StuckTenant = ({ tenant }: { tenant: TenantSchemaStatus }) => (
  <li>
    <span className="font-medium">{tenant.email}</span>
    <span className="text-second">
      {" "}
      · v{tenant.schema_version ?? "?"} → v{tenant.current_schema_version}
      {tenant.last_migration_attempt_at &&
        ` · last tried ${dateInWords(tenant.last_migration_attempt_at, { dateStyle: "medium", timeStyle: "short" })}`}
    </span>
    <p className="wrap-anywhere text-danger">{tenant.last_migration_error}</p>
  </li>
);
