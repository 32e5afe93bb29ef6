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
  target: { create: CreateKind } | { page: string };
}

const ACTIONS: Action[] = [
  { label: "New contact", icon: UserPlus, target: { create: "contact" } },
  { label: "New deal", icon: Handshake, target: { create: "deal" } },
  { label: "New invoice", icon: ReceiptText, target: { page: "/invoices/new" } },
  { label: "New task", icon: CircleCheck, target: { create: "task" } },
];

export function QuickActionsCard() {
  const navigate = useNavigate();
  const onSaved = () => void useAppStore.getState().refreshBadges();
  const start = ({ target }: Action) =>
    "page" in target ? navigate(target.page) : createRecord(target.create, { onSaved });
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
