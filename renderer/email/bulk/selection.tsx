/** Emails the contacts that the user has selected in the list. */
import { BulkEmailWizard } from "./wizard.tsx";

interface EmailSelectionProps {
  contactIds: readonly string[];
  onClose: () => void;
}

export const EmailSelection = (props: EmailSelectionProps) => (
  <BulkEmailWizard open onSent={() => {}} {...props} />
);
