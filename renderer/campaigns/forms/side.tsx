/** The column beside the form's settings: its link, its preview and its submissions. */
import { Copy, ExternalLink as OpenIcon } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import {
  type FormSubmission,
  type LeadForm,
  type LeadFormField,
  type LeadFormFields,
  MAX_SUBMISSIONS,
} from "../../../domain/api/campaigns/forms.ts";
import { IconButton } from "../../ui/button.tsx";
import { SegmentedControl } from "../../ui/choice.tsx";
import { formatRelativeTime } from "../../ui/dates.ts";
import { TextInput } from "../../ui/input.tsx";
import { reachWords } from "../../ui/reach-note.tsx";
import { useGrowingList } from "../../ui/use-growing-list.tsx";
import { copyFormLink } from "./link.ts";
import { FormPreviewFrame } from "./preview.tsx";

interface FormSideProps {
  form: LeadForm;
  draft: LeadFormFields;
  isChanged: boolean;
  /** The fields of the saved form. */
  fields: readonly LeadFormField[];
  submissions: readonly FormSubmission[];
}

export function FormSide({ form, draft, isChanged, fields, submissions }: FormSideProps) {
  const [shown, show] = useState<"preview" | "submissions">("preview");
  return (
    <aside className="flex min-h-0 flex-col border-line border-l max-lg:border-t max-lg:border-l-0">
      <FormLink form={form} isChanged={isChanged} />
      <div className="px-5 pb-3">
        <SegmentedControl
          aria-label="Beside the form"
          value={shown}
          onChange={show}
          options={[
            { value: "preview", label: "Preview" },
            { value: "submissions", label: `Submissions (${submissions.length})` },
          ]}
          className="w-full"
        />
      </div>
      {shown === "preview" ? (
        <FormPreviewFrame id={form.id} draft={draft} />
      ) : (
        <Submissions fields={fields} submissions={submissions} />
      )}
    </aside>
  );
}

const FormLink = ({
  form: { url, reach },
  isChanged,
}: Pick<FormSideProps, "form" | "isChanged">) => (
  <section aria-label="Link" className="px-5 py-5">
    <h2 className="mb-2 text-lead">Link</h2>
    <div className="flex items-center gap-1">
      <TextInput
        readOnly
        aria-label="The form's link"
        value={url}
        onFocus={({ target }) => target.select()}
      />
      <IconButton icon={Copy} size={34} label="Copy link" onClick={() => copyFormLink(url)} />
      <IconButton
        icon={OpenIcon}
        size={34}
        label="Open form"
        onClick={() => window.open(url, "_blank", "noopener,noreferrer")}
      />
    </div>
    {isChanged && <p className="mt-1 text-small text-warning">Save to update the live form.</p>}
    {reach !== "everybody" && (
      <p className="mt-1 text-small text-warning">It opens {reachWords(reach)} only.</p>
    )}
    <p className="mt-1 text-muted text-small">
      Put it on your website or social profiles, or on a Button block in a newsletter. From a
      campaign email, the form fills in the reader's details and the submission shows which campaign
      it came from.
    </p>
  </section>
);

function Submissions({ fields, submissions }: Pick<FormSideProps, "fields" | "submissions">) {
  const { drawn, end } = useGrowingList(submissions);
  if (submissions.length === 0) return <p className="px-5 py-2 text-muted">None yet.</p>;
  return (
    <ul className="min-h-0 flex-1 overflow-y-auto border-line border-t">
      {drawn.map((submission) => (
        <li key={submission.id} className="border-line border-b px-5 py-3">
          <div className="flex items-baseline gap-2">
            <span className="min-w-0 flex-1 truncate font-semibold">
              {submission.contact_id ? (
                <Link to={`/contacts/${submission.contact_id}`} className="hover:underline">
                  {submission.contact_name || "Contact"}
                </Link>
              ) : (
                submission.contact_name || "Deleted contact"
              )}
            </span>
            <span className="text-muted text-small">
              {formatRelativeTime(submission.created_at)}
            </span>
          </div>
          {submission.source_campaign_name && (
            <p className="text-second text-small">
              From campaign: {submission.source_campaign_name}
            </p>
          )}
          <dl className="mt-1 text-second">
            {fields
              .filter(({ key }) => submission.data[key])
              .map(({ key, label }) => (
                <div key={key} className="[overflow-wrap:anywhere]">
                  <dt className="inline text-muted">
                    {/\W$/.test(label) ? label : `${label || key}:`}{" "}
                  </dt>
                  <dd className="inline whitespace-pre-line">{submission.data[key]}</dd>
                </div>
              ))}
          </dl>
        </li>
      ))}
      {end && <li>{end}</li>}
      {!end && submissions.length === MAX_SUBMISSIONS && (
        <li className="px-5 py-3 text-muted text-small">
          Only the latest {MAX_SUBMISSIONS} show here.
        </li>
      )}
    </ul>
  );
}
