import { BulkEmailWizard } from "./wizard.tsx";

interface EmailSelectionProps {
  contactIds: readonly string[];
  onClose: () => void;
}

export const EmailSelection = (props: EmailSelectionProps) => (
  <BulkEmailWizard open onSent={() => {}} {...props} />
);
