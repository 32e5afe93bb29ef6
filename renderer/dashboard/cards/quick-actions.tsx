/** Starts a record without leaving the page. */
import { CircleCheck, Handshake, ReceiptText, UserPlus } from "lucide-react";
import { useNavigate } from "react-router";
import { useAppStore } from "../../stores/app.ts";
import { type CreateKind, createRecord } from "../../stores/create.ts";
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

export function QuickActionsCard() {
  const navigate = useNavigate();
  const onSaved = () => void useAppStore.getState().refreshBadges();
  const start = ({ does }: Action) =>
    "open" in does ? navigate(does.open) : createRecord(does.create, { onSaved });
  return (
    <WidgetCard title="Quick actions">
      <div className="flex flex-wrap gap-2">
        {ACTIONS.map((action) => (
          <SecondaryButton key={action.label} icon={action.icon} onClick={() => start(action)}>
            {action.label}
          </SecondaryButton>
        ))}
      </div>
    </WidgetCard>
  );
}
