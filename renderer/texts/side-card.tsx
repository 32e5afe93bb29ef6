import { Calendar, MessageCircle, Receipt } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { Link } from "react-router";
import type { Contact } from "../../domain/api/contacts.ts";
import type { ProjectedOccurrence, Task } from "../../domain/api/tasks.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { formatMoneyMinor } from "../../domain/money.ts";
import { apiClient } from "../api/client.ts";
import { listCache } from "../api/list-cache.ts";
import { contactFullName } from "../records/contact-name.ts";
import { ContactStatusBadge } from "../records/list/cells.tsx";
import { appointmentTitle } from "../records/projected-task.ts";
import { isTaskOverdue } from "../records/task-due.ts";
import { createRecord, useCreateSubject } from "../stores/create.ts";
import { Avatar } from "../ui/avatar.tsx";
import { buttonClass, SecondaryButton } from "../ui/button.tsx";
import { Card } from "../ui/card.tsx";
import { classes } from "../ui/classes.ts";
import { formatDateText, isWholeDay } from "../ui/dates.ts";
import { FailureLine } from "../ui/failure-line.tsx";
import { currencyTotals } from "../ui/money.ts";
import { TagChip } from "../ui/tag-chip.tsx";
import { useLoad } from "../ui/use-load.ts";

const AHEAD_MS = 90 * DAY_MS;
const MAX_TAGS = 6;

export function ContactSideCard({ contactId }: { contactId: string }) {
  const load = useLoad(() => apiClient.contacts.get(contactId), []);
  useCreateSubject({ initialContactId: contactId });
  useEffect(() => listCache.onInvalidate("contacts", load.reload), [load.reload]);
  const contact = load.state === "loaded" ? load.value : null;
  return (
    <aside
      aria-label="About this contact"
      className="flex w-[calc(250px+var(--content-inset))] shrink-0 flex-col gap-4 overflow-y-auto py-5 pr-(--content-inset) max-[1279px]:hidden"
    >
      <Person contactId={contactId} contact={contact} />
      <Appointments contactId={contactId} />
      <Billing contactId={contactId} />
      {/* An opt-out replaces an earlier consent. */}
      <Texting
        contactId={contactId}
        hasOptedOut={contact?.unsubscribed_channels.includes("sms") ?? false}
      />
    </aside>
  );
}

function Person({ contactId, contact }: { contactId: string; contact: Contact | null }) {
  return (
    <Card className="gap-3 p-4">
      <div className="flex items-center gap-3">
        <Avatar
          size={36}
          contactId={contactId}
          firstName={contact?.first_name ?? "?"}
          lastName={contact?.last_name}
        />
        <div className="min-w-0">
          <div className="truncate font-semibold">{contact ? contactFullName(contact) : "…"}</div>
          <div className="truncate text-second">
            {contact?.status ? (
              <ContactStatusBadge status={contact.status} />
            ) : (
              contact?.company_name
            )}
          </div>
        </div>
      </div>
      {contact && contact.tags.length > 0 && (
        <div className="flex flex-wrap gap-1">
          {contact.tags.slice(0, MAX_TAGS).map((tag) => (
            <TagChip key={tag.id} tag={tag} />
          ))}
        </div>
      )}
      <div className="flex gap-2">
        <SecondaryButton
          size="sm"
          onClick={() => createRecord("meeting", { initialContactId: contactId })}
          className="flex-1"
        >
          Book
        </SecondaryButton>
        <Link
          to={`/contacts/${contactId}`}
          className={classes(buttonClass("default", "sm"), "flex-1")}
        >
          Open contact
        </Link>
      </div>
    </Card>
  );
}

type Appointment = Pick<Task, "title" | "due_at" | "contact_name">;

interface NextAndLast {
  next: Appointment | undefined;
  last: Appointment | undefined;
  /** The repeating appointments couldn't be loaded. */
  isPartial: boolean;
}

async function loadAppointments(contactId: string): Promise<NextAndLast> {
  const now = new Date().toISOString();
  const to = new Date(Date.now() + AHEAD_MS).toISOString();
  const [stored, projected] = await Promise.all([
    apiClient.tasks.list({ contactId }),
    apiClient.tasks.projectOccurrences({ from: now, to, contactId }).catch(() => null),
  ]);
  const due = ({ due_at }: Appointment) => due_at ?? "";
  const isAppointment = ({ kind, due_at }: Task | ProjectedOccurrence) =>
    (kind === "event" || kind === "meeting") && Boolean(due_at);
  // `isTaskOverdue` counts a whole-day appointment as coming until its day is over.
  const past = stored.filter((task) => isAppointment(task) && isTaskOverdue(task.due_at));
  const coming = [...stored, ...(projected ?? [])].filter(
    (task) => isAppointment(task) && !isTaskOverdue(task.due_at),
  );
  const byTime = (a: Appointment, b: Appointment) => due(a).localeCompare(due(b));
  return {
    next: coming.sort(byTime)[0],
    last: past.sort(byTime).at(-1),
    isPartial: projected === null,
  };
}

function Appointments({ contactId }: { contactId: string }) {
  const load = useLoad(() => loadAppointments(contactId), []);
  useEffect(() => listCache.onInvalidate("tasks", load.reload), [load.reload]);
  const failure =
    load.state === "failed"
      ? "Couldn't load appointments."
      : load.state === "loaded" && load.value.isPartial
        ? "Couldn't load repeating appointments, so a sooner one may be missing."
        : null;
  const appointments = load.state === "loaded" ? load.value : null;
  const pending = load.state === "loading" ? "…" : "Couldn't load";
  return (
    <Card title="Appointments" icon={Calendar} tile="amber">
      <Facts>
        <SideCardFact label="Next">
          {appointments && !(appointments.isPartial && !appointments.next)
            ? when(appointments.next, "Nothing booked")
            : pending}
        </SideCardFact>
        <SideCardFact label="Last">
          {appointments ? when(appointments.last, "None yet") : pending}
        </SideCardFact>
        {failure && (
          <FailureLine onRetry={load.reload} className="text-small text-warning">
            {failure}
          </FailureLine>
        )}
      </Facts>
    </Card>
  );
}

function when(appointment: Appointment | undefined, none: string): ReactNode {
  if (!appointment) return none;
  const { due_at } = appointment;
  const pattern = isWholeDay(due_at ?? "") ? "EEE, MMM d" : "EEE, MMM d · h:mm a";
  return (
    <>
      {appointmentTitle(appointment)} ·{" "}
      <span className="whitespace-nowrap">{formatDateText(due_at, pattern)}</span>
    </>
  );
}

function Billing({ contactId }: { contactId: string }) {
  const load = useLoad(() => apiClient.invoices.list({ contact_id: contactId, limit: 1 }), []);
  const owed = load.state === "loaded" ? currencyTotals(load.value.outstanding) : [];
  const nothing = { loading: "…", failed: "Couldn't load", loaded: "Nothing owed" }[load.state];
  return (
    <Card title="Billing" icon={Receipt} tile="brick">
      <Facts>
        <SideCardFact label="Owed">
          {owed.length > 0 ? (
            <span className="text-warning">
              {owed.map(([currency, minor]) => formatMoneyMinor(minor, currency)).join(" + ")}
            </span>
          ) : (
            nothing
          )}
        </SideCardFact>
      </Facts>
    </Card>
  );
}

function Texting({ contactId, hasOptedOut }: { contactId: string; hasOptedOut: boolean }) {
  const load = useLoad(() => apiClient.contacts.consent.get(contactId), []);
  const consent = load.state === "loaded" ? load.value.sms : undefined;
  const agreed = consent
    ? `Agreed ${formatDateText(consent.given_at)}${consent.source === "form" ? ", on a form" : ""}`
    : { loading: "…", failed: "Couldn't load", loaded: "Not recorded" }[load.state];
  return (
    <Card title="Texting" icon={MessageCircle} tile="green">
      <Facts>
        <SideCardFact label="Consent">{hasOptedOut ? "Opted out" : agreed}</SideCardFact>
      </Facts>
    </Card>
  );
}

const Facts = ({ children }: { children: ReactNode }) => (
  <div className="flex flex-col gap-3 px-4 pb-4">{children}</div>
);

const SideCardFact = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <div className="text-muted text-small">{label}</div>
    <div>{children}</div>
  </div>
);
