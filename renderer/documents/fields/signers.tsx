/** New fields belong to the active signer. */
import { Plus, X } from "lucide-react";
import type { SignerRole } from "../../../domain/api/documents.ts";
import { classes } from "../../ui/classes.ts";
import { ColourDot } from "../../ui/pill.tsx";
import { type Marks, SENDER, signerColour, withoutRole, withSender, withSigner } from "./marks.ts";

interface SignersProps {
  marks: Marks;
  active: string;
  onActivate: (role: string) => void;
  onChange: (marks: Marks) => void;
}

export function Signers({ marks, active, onActivate, onChange }: SignersProps) {
  const { roles, fields } = marks;

  const rename = (role: SignerRole, label: string) =>
    onChange({
      fields,
      roles: roles.map((existing) => (existing === role ? { ...existing, label } : existing)),
    });
  function remove({ key }: SignerRole) {
    const left = withoutRole(marks, key);
    onChange(left);
    if (key === active) onActivate(left.roles[0]?.key ?? "");
  }
  function add() {
    const { added, ...now } = withSigner(marks);
    onChange(now);
    onActivate(added);
  }
  function addSender() {
    onChange(withSender(marks));
    onActivate(SENDER.key);
  }

  return (
    <section>
      <h2 className="mb-2 font-semibold">Who signs</h2>
      {roles.map((role) => (
        <div
          key={role.key}
          className={classes(
            "group/row flex h-8 items-center gap-2 rounded-md border px-2.5",
            role.key === active ? "border-ink" : "border-transparent hover:bg-quiet",
          )}
        >
          <ColourDot color={signerColour(roles, role.key)} />
          {role.is_sender ? (
            <button
              type="button"
              aria-pressed={role.key === active}
              onClick={() => onActivate(role.key)}
              className="h-full flex-1 rounded-sm text-left font-medium"
            >
              Me (countersign)
            </button>
          ) : (
            <input
              aria-label="Signer name on this document"
              maxLength={60}
              value={role.label}
              onFocus={() => onActivate(role.key)}
              onChange={({ target }) => rename(role, target.value)}
              onBlur={() => role.label.trim() || rename(role, `Signer ${role.order}`)}
              className="h-full min-w-0 flex-1 text-ellipsis bg-transparent font-medium outline-none"
            />
          )}
          <span className="text-muted text-small">
            {fields.filter((field) => field.role === role.key).length}
          </span>
          {roles.length > 1 && (
            <button
              type="button"
              aria-label={`Remove ${role.label}`}
              onClick={() => remove(role)}
              className={classes(
                "-mr-1 flex size-5 items-center justify-center rounded-sm text-second hover:bg-fill hover:text-ink",
                role.key !== active &&
                  "opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100",
              )}
            >
              <X size={14} />
            </button>
          )}
        </div>
      ))}
      <div className="mt-1 flex flex-wrap gap-x-4">
        <AddButton onClick={add}>Another signer</AddButton>
        {!roles.some(({ is_sender }) => is_sender) && (
          <AddButton onClick={addSender}>I sign it too (countersign)</AddButton>
        )}
      </div>
    </section>
  );
}

const AddButton = ({ onClick, children }: { onClick: () => void; children: string }) => (
  <button
    type="button"
    onClick={onClick}
    className="flex h-6 items-center gap-1.5 rounded-sm font-medium text-second text-small hover:text-ink"
  >
    <Plus size={12} />
    {children}
  </button>
);
