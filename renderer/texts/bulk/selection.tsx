import { useAppStore } from "../../stores/app.ts";
import { BulkSmsWizard } from "./wizard.tsx";

interface TextSelectionProps {
  contactIds: readonly string[];
  onClose: () => void;
}

export const TextSelection = ({ contactIds, onClose }: TextSelectionProps) => (
  <BulkSmsWizard
    open
    contactIds={contactIds}
    onClose={onClose}
    onSent={() => useAppStore.getState().refreshBadges()}
  />
);
