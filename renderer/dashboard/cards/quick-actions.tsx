/** Starts a record without leaving the page. */
import { CircleCheck, Handshake, ReceiptText, UserPlus } from "lucide-react";
import { useState } from "react";
import { useNavigate } from "react-router";
import { CREATE_DIALOGS, type CreateKind } from "../../app/later.ts";
import { pageExists } from "../../app/routes.tsx";
import { useAppStore } from "../../stores/app.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import type { IconType } from "../../ui/icon.tsx";
import { WidgetCard } from "../widget-card.tsx";

interface Action {
  label: string;
  icon: IconType;
  does: { create: CreateKind } | { open: string };
}

const ACTIONS: Action[] = [
  { label: "New contact", icon: UserPlus, does: { create: "contact" } },
  { label: "New deal", icon: Handshake, does: { create: "deal" } },
  { label: "New invoice", icon: ReceiptText, does: { open: "/invoices/new" } },
  { label: "New task", icon: CircleCheck, does: { create: "task" } },
];

const works = ({ does }: Action) =>
  "open" in does ? pageExists(does.open) : CREATE_DIALOGS[does.create] !== null;

export const hasQuickActions = () => ACTIONS.some(works);

export function QuickActionsCard() {
  const [creating, setCreating] = useState<CreateKind | null>(null);
  const navigate = useNavigate();
  const CreateDialog = creating && CREATE_DIALOGS[creating];
  const close = () => setCreating(null);
  const saved = () => {
    close();
    void useAppStore.getState().refreshBadges();
  };
  return (
    <WidgetCard title="Quick actions">
      <div className="flex flex-wrap gap-2">
        {ACTIONS.filter(works).map(({ label, icon, does }) => (
          <SecondaryButton
            key={label}
            icon={icon}
            onClick={() => ("open" in does ? navigate(does.open) : setCreating(does.create))}
          >
            {label}
          </SecondaryButton>
        ))}
      </div>
      {CreateDialog && <CreateDialog open onClose={close} onSaved={saved} />}
    </WidgetCard>
  );
}
