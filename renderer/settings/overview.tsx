import { ChevronRight, CircleAlert } from "lucide-react";
import { Link, useNavigate } from "react-router";
import type { SetupChecklist } from "../../domain/api/onboarding.ts";
import { apiClient } from "../api/client.ts";
import { useAppStore } from "../stores/app.ts";
import { type ListedSection, visibleSettingsGroups } from "../stores/settings-sections.ts";
import { PrimaryButton } from "../ui/button.tsx";
import { IconTile } from "../ui/icon.tsx";
import { Callout, PageHeader } from "../ui/page.tsx";
import { StatusPill } from "../ui/pill.tsx";
import { useLoad } from "../ui/use-load.ts";

type Capabilities = NonNullable<SetupChecklist["capabilities"]>;

/** The text on the tile of a connection, before and after it is set up. */
const CONNECTION_TEXTS: Record<
  string,
  [key: keyof Capabilities, ready: string, missing: string] | undefined
> = {
  emailIntegration: ["email", "Connected", "Not connected"],
  googleCalendar: ["calendar", "Connected", "Not connected"],
  twilio: ["sms", "Connected", "No number yet"],
  invoicing: ["invoicing", "Ready", "Needs business details"],
};

export function SettingsOverview() {
  const isAdmin = useAppStore((state) => state.isAdmin);
  const load = useLoad(() => apiClient.dashboard.setupChecklist(), []);
  const capabilities = load.state === "loaded" ? load.value.capabilities : undefined;
  return (
    <>
      <PageHeader title="Settings" sub="Everything that shapes how Halvery works for you." />
      {capabilities && <ConnectPrompt capabilities={capabilities} />}
      {visibleSettingsGroups(isAdmin).map(({ title, sections }) => (
        <section key={title} className="mt-7">
          <h2 className="mb-2.5 font-medium text-second text-small">{title}</h2>
          <div className="grid grid-cols-1 gap-3 md:grid-cols-2 xl:grid-cols-3">
            {sections.map((section) => (
              <SectionTile key={section.id} section={section} capabilities={capabilities} />
            ))}
          </div>
        </section>
      ))}
    </>
  );
}

interface SectionTileProps {
  section: ListedSection;
  capabilities?: Capabilities;
}

function SectionTile({ section, capabilities }: SectionTileProps) {
  const { id, entry } = section;
  const [key, ready, missing] = CONNECTION_TEXTS[id] ?? [];
  return (
    <Link
      to={`/settings/${id}`}
      className="flex items-start gap-3 rounded-lg border border-line bg-sheet p-4 hover:border-edge-strong"
    >
      <IconTile icon={entry.icon} colour={entry.tile} size={36} />
      <span className="min-w-0 flex-1">
        <span className="block font-semibold">{entry.label}</span>
        <span className="block text-second">{entry.blurb}</span>
        {key && capabilities && capabilities[key] !== null && (
          <span className="mt-2 block">
            <StatusPill tone={capabilities[key] ? "success" : "warning"}>
              {capabilities[key] ? ready : missing}
            </StatusPill>
          </span>
        )}
      </span>
      <ChevronRight size={14} className="mt-1 text-muted" />
    </Link>
  );
}

const PROMPTS = [
  {
    key: "email",
    to: "/settings/emailIntegration",
    title: "No mailbox connected",
    body: "Email you send from Halvery, and replies coming back, need a mailbox.",
  },
  {
    key: "calendar",
    to: "/settings/googleCalendar",
    title: "Google Calendar isn't connected",
    body: "Tasks with due dates won't appear on your calendar until you connect it.",
  },
] as const;

function ConnectPrompt({ capabilities }: { capabilities: Capabilities }) {
  const navigate = useNavigate();
  const prompt = PROMPTS.find(({ key }) => capabilities[key] === false);
  if (!prompt) return null;
  return (
    <div className="mt-5">
      <Callout
        icon={CircleAlert}
        title={prompt.title}
        body={prompt.body}
        action={
          <PrimaryButton type="button" size="sm" onClick={() => navigate(prompt.to)}>
            Connect
          </PrimaryButton>
        }
      />
    </div>
  );
}
