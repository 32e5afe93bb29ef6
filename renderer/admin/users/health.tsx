import { CircleCheck, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import type { AccountHealth, SendFigures } from "../../../domain/api/admin.ts";
import { apiClient } from "../../api/client.ts";
import { countOf } from "../../ui/counts.ts";
import { dateInWords } from "../../ui/dates.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { formatByteSize } from "../../ui/sizes.ts";
import { useLoad } from "../../ui/use-load.ts";

export function AccountHealthPanel({ userId }: { userId: string }) {
  const load = useLoad(() => apiClient.admin.health(userId), [userId]);
  if (load.state === "loading") return <p className="text-muted">Reading the account…</p>;
  if (load.state === "failed") {
    return <FailureLine onRetry={load.reload}>{load.error}</FailureLine>;
  }
  const { value } = load;
  return (
    <div className="flex flex-col gap-3">
      <Attention texts={value.attention} />
      <div className="grid grid-cols-[repeat(auto-fill,minmax(230px,1fr))] gap-3">
        <HealthCard title="Account">
          <p>{value.user.display_name ?? "—"}</p>
          <p>Signed up {timeText(value.user.created_at)}</p>
        </HealthCard>
        <HealthCard title="Mailboxes">
          {value.mailboxes && <Mailboxes mailboxes={value.mailboxes} />}
        </HealthCard>
        <HealthCard title="Campaigns · Resend">
          {value.resend && <Campaigns resend={value.resend} campaigns={value.campaigns} />}
        </HealthCard>
        <HealthCard title="Sending">
          <SendCounts label="Email" figures={value.email} />
          <SendCounts label="SMS" figures={value.sms} />
          <p>Numbers: {value.numbers?.count ?? "—"}</p>
        </HealthCard>
        <HealthCard title="Records">
          <p>{value.contacts ? countOf(value.contacts.count, "contact") : "—"}</p>
          <Invoices invoices={value.invoices} />
        </HealthCard>
        <HealthCard title="Tenant">
          <Tenant tenant={value.tenant} />
        </HealthCard>
      </div>
      {value.errors.length > 0 && (
        <p className="wrap-anywhere text-danger">Could not read: {value.errors.join(" · ")}</p>
      )}
    </div>
  );
}

function Attention({ texts }: { texts: string[] }) {
  if (texts.length === 0) {
    return (
      <p className="flex items-center gap-2 font-medium text-success">
        <CircleCheck size={16} /> Nothing needs attention.
      </p>
    );
  }
  return (
    <div className="flex gap-2 text-warning">
      <TriangleAlert size={16} className="mt-0.5 shrink-0" />
      <div className="min-w-0">
        <p className="font-medium">Needs attention</p>
        <ul className="wrap-anywhere list-disc pl-4">
          {texts.map((text) => (
            <li key={text}>{text}</li>
          ))}
        </ul>
      </div>
    </div>
  );
}

const HealthCard = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="wrap-anywhere rounded-lg border border-line bg-sheet px-3 py-2.5 text-second">
    <h3 className="mb-1 font-semibold text-ink">{title}</h3>
    {children || "—"}
  </section>
);

const timeText = (at: string | null): string =>
  at ? dateInWords(at, { dateStyle: "medium", timeStyle: "short" }) : "never";

const FailureCount = ({ count, children }: { count: number; children: ReactNode }) => (
  <span className={count > 0 ? "text-danger" : undefined}>{children}</span>
);

const Mailboxes = ({ mailboxes }: { mailboxes: NonNullable<AccountHealth["mailboxes"]> }) =>
  mailboxes.length === 0 ? (
    <p>None connected</p>
  ) : (
    mailboxes.map(({ email_address, has_smtp_password, last_sync_at, last_sync_error }) => (
      <div key={email_address}>
        <p>
          <span className="text-ink">{email_address}</span> ·{" "}
          {has_smtp_password ? (
            "password on server"
          ) : (
            <span className="text-warning">no server password</span>
          )}
        </p>
        <p>Last sync {timeText(last_sync_at)}</p>
        {last_sync_error && <p className="text-danger">{last_sync_error}</p>}
      </div>
    ))
  );

interface CampaignsProps {
  resend: NonNullable<AccountHealth["resend"]>;
  campaigns: AccountHealth["campaigns"];
}

function Campaigns({ resend, campaigns }: CampaignsProps) {
  const { connected, domain, domain_verified, tracking_enabled, last_error } = resend;
  return (
    <>
      {connected ? (
        <p>
          {domain ?? "No domain"} ·{" "}
          <span className={domain_verified ? "text-success" : "text-warning"}>
            {domain_verified ? "verified" : "not verified"}
          </span>
          <br />
          Tracking {tracking_enabled ? "active" : "not set up"}
        </p>
      ) : (
        <p>Not connected</p>
      )}
      {campaigns && (
        <p>
          {campaigns.sending} sending · {campaigns.scheduled} scheduled · last started{" "}
          {timeText(campaigns.last_started_at)}
        </p>
      )}
      {last_error && <p className="text-danger">{last_error}</p>}
    </>
  );
}

const SendCounts = ({ label, figures }: { label: string; figures: SendFigures | null }) => (
  <p>
    {label}:{" "}
    {figures ? (
      <>
        {figures.queued.toLocaleString()} queued ·{" "}
        <FailureCount count={figures.failed}>{figures.failed.toLocaleString()} failed</FailureCount>{" "}
        · last sent {timeText(figures.last_sent_at)}
      </>
    ) : (
      "—"
    )}
  </p>
);

const Invoices = ({ invoices }: { invoices: AccountHealth["invoices"] }) => (
  <p>
    Invoices:{" "}
    {invoices ? (
      <>
        {invoices.outstanding.toLocaleString()} outstanding ·{" "}
        <FailureCount count={invoices.overdue}>
          {invoices.overdue.toLocaleString()} overdue
        </FailureCount>
      </>
    ) : (
      "—"
    )}
  </p>
);

const Tenant = ({ tenant }: { tenant: AccountHealth["tenant"] }) => (
  <>
    <p>{tenant.db_name}</p>
    <p>
      {formatByteSize(tenant.size_bytes)} · Schema v{tenant.schema_version ?? "?"} of v
      {tenant.target_version}
    </p>
    {tenant.last_migration_error && <p className="text-danger">{tenant.last_migration_error}</p>}
  </>
);
