/** Every signal on one account. */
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
        <Signals title="Account">
          <p>{value.user.display_name ?? "—"}</p>
          <p>Signed up {timeText(value.user.created_at)}</p>
        </Signals>
        <Signals title="Mailboxes">{value.mailboxes && <Mailboxes of={value.mailboxes} />}</Signals>
        <Signals title="Campaigns · Resend">
          {value.resend && <Campaigns resend={value.resend} campaigns={value.campaigns} />}
        </Signals>
        <Signals title="Sending">
          <Sends label="Email" of={value.email} />
          <Sends label="SMS" of={value.sms} />
          <p>Numbers: {value.numbers?.count ?? "—"}</p>
        </Signals>
        <Signals title="Records">
          <p>{value.contacts ? countOf(value.contacts.count, "contact") : "—"}</p>
          <Invoices of={value.invoices} />
        </Signals>
        <Signals title="Tenant">
          <Tenant of={value.tenant} />
        </Signals>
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

const Signals = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="wrap-anywhere rounded-lg border border-line bg-sheet px-3 py-2.5 text-second">
    <h3 className="mb-1 font-semibold text-ink">{title}</h3>
    {children || "—"}
  </section>
);

const timeText = (at: string | null): string =>
  at ? dateInWords(at, { dateStyle: "medium", timeStyle: "short" }) : "never";

const Failed = ({ count, children }: { count: number; children: ReactNode }) => (
  <span className={count > 0 ? "text-danger" : undefined}>{children}</span>
);

const Mailboxes = ({ of }: { of: NonNullable<AccountHealth["mailboxes"]> }) =>
  of.length === 0 ? (
    <p>None connected</p>
  ) : (
    of.map(({ email_address, has_smtp_password, last_sync_at, last_sync_error }) => (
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

const Sends = ({ label, of }: { label: string; of: SendFigures | null }) => (
  <p>
    {label}:{" "}
    {of ? (
      <>
        {of.queued.toLocaleString()} queued ·{" "}
        <Failed count={of.failed}>{of.failed.toLocaleString()} failed</Failed> · last sent{" "}
        {timeText(of.last_sent_at)}
      </>
    ) : (
      "—"
    )}
  </p>
);

const Invoices = ({ of }: { of: AccountHealth["invoices"] }) => (
  <p>
    Invoices:{" "}
    {of ? (
      <>
        {of.outstanding.toLocaleString()} outstanding ·{" "}
        <Failed count={of.overdue}>{of.overdue.toLocaleString()} overdue</Failed>
      </>
    ) : (
      "—"
    )}
  </p>
);

const Tenant = ({ of }: { of: AccountHealth["tenant"] }) => (
  <>
    <p>{of.db_name}</p>
    <p>
      {formatByteSize(of.size_bytes)} · Schema v{of.schema_version ?? "?"} of v{of.target_version}
    </p>
    {of.last_migration_error && <p className="text-danger">{of.last_migration_error}</p>}
  </>
);
