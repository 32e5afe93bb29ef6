import { BookOpen } from "lucide-react";
import type { ReactNode } from "react";
import { PrimaryButton } from "../../ui/button.tsx";
import { FormNotice } from "../../ui/form.tsx";
import { Modal } from "../../ui/modal.tsx";

const FIELDS: { field: string; hint: ReactNode; example?: string }[] = [
  {
    field: "Name",
    hint: "Single column with first + last name combined. We split on the first space.",
    example: '"Ada Reyes" → first_name "Ada", last_name "Reyes"',
  },
  {
    field: "First name",
    hint: "Just the first name. Use with Last name when your file separates them.",
  },
  {
    field: "Last name",
    hint: "Just the last name. Optional even when present in the file.",
  },
  {
    field: "Email",
    hint: "Used as the unique key for matching. Duplicate emails update existing contacts instead of creating new ones.",
    example: 'Plain string, e.g. "ada@example.com"',
  },
  {
    field: "Phone",
    hint: "Normalized to E.164 on import (+14155550132). US numbers without country code get +1 prepended. Invalid numbers stay as-is. The SMS default — used by Send SMS.",
    example: "(415) 555-0132 → +14155550132",
  },
  {
    field: "Phone 2",
    hint: "Secondary phone (e.g. brokerage line). Same normalization as Phone. Inbound SMS matches against both numbers; outbound uses the SMS-default — flip it in the contact detail.",
    example: "(415) 555-0178 → +14155550178",
  },
  {
    field: "Company",
    hint: "Company name string. We look up an existing company by name, or create a new one if none matches.",
  },
  {
    field: "City",
    hint: "Free-form text. Used in the location field.",
    example: '"Austin, TX"',
  },
  {
    field: "Source",
    hint: "Where the contact came from. Free text — common values: Referral, Direct outreach, Website, Event.",
  },
  {
    field: "Tag",
    hint: "One tag name per row. The tag is created if it doesn't exist (new tags default to unpinned + neutral color). Multiple tags in one cell aren't supported yet.",
    example: '"vip" → creates tag "vip" if missing, attaches to contact',
  },
  {
    field: "Notes",
    hint: "Free-form notes. Appears in the Notes tab on the contact detail page.",
  },
  {
    field: "Opted out",
    hint: 'Who wants no messages. Also fits columns such as "Accepts Email Marketing": there, people with "no" get no newsletters.',
  },
];

interface ImportFieldReferenceDialogProps {
  open: boolean;
  onClose: () => void;
}

export function ImportFieldReferenceDialog({ open, onClose }: ImportFieldReferenceDialogProps) {
  return (
    <Modal
      open={open}
      onClose={onClose}
      icon={BookOpen}
      title="Field reference"
      size="wide"
      footer={<PrimaryButton onClick={onClose}>Got it</PrimaryButton>}
    >
      <div className="flex flex-col gap-4">
        <p className="text-second">
          Map each column in your file to one of the fields below. Unmapped columns are skipped on
          import.
        </p>
        <table className="w-full border-collapse">
          <thead>
            <tr className="text-left text-muted text-small">
              <th scope="col" className="w-27.5 py-2 pr-3 font-medium">
                Field
              </th>
              <th scope="col" className="py-2 font-medium">
                What it expects
              </th>
            </tr>
          </thead>
          <tbody>
            {FIELDS.map(({ field, hint, example }) => (
              <tr key={field} className="border-line border-t align-top">
                <th scope="row" className="py-2 pr-3 text-left font-semibold">
                  {field}
                </th>
                <td className="py-2 text-second">
                  {hint}
                  {example && <div className="text-muted text-small">{example}</div>}
                </td>
              </tr>
            ))}
          </tbody>
        </table>
        <FormNotice tone="warn">
          <strong>Heads up:</strong> A row with no first name and no email is named by its phone
          number (a contact you already have with that number keeps its name). Rows with no first
          name, email <em className="not-italic underline">or</em> phone are skipped. All imported
          contacts get tagged <code className="font-medium">imported · YYYY-MM-DD</code> so you can
          find them later — add an optional second tag on the review step to distinguish multiple
          imports on the same day.
        </FormNotice>
      </div>
    </Modal>
  );
}
