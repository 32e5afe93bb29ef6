import { BookOpen, CircleCheck } from "lucide-react";
import {
  type CustomImportTarget,
  IMPORT_TARGETS,
  SKIP_COLUMN,
} from "../../../domain/import/targets.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { countOf } from "../../ui/counts.ts";
import { SelectInput } from "../../ui/input.tsx";
import { ColourDot } from "../../ui/pill.tsx";
import { FileLine } from "./file-line.tsx";
import { type MappingState, mappingState, skippedColumnsText } from "./mapping.ts";
import { fileNameOf, importFileKind } from "./source.ts";
import type { ContactImport } from "./use-contact-import.ts";

interface MappingStepProps {
  run: ContactImport;
  customTargets: CustomImportTarget[];
  onShowReference: () => void;
}

export function MappingStep({ run, customTargets, onShowReference }: MappingStepProps) {
  const { file, sheets, mapping, setTarget } = run;
  if (!file) return null;
  const { headers, rows, total, emptyColumns } = file.preview;
  const skipped = skippedColumnsText(mapping, headers, emptyColumns);
  const name = fileNameOf(file.source);
  const sheet = sheets[file.sheet];
  const kind = importFileKind(name).toUpperCase();
  return (
    <div className="flex flex-col gap-4">
      <FileLine
        name={sheet ? `${name} · sheet "${sheet.name}"` : name}
        about={`${countOf(total, "row")} · ${headers.length} columns · ${kind}`}
        action={
          <SecondaryButton icon={BookOpen} onClick={onShowReference}>
            Field reference
          </SecondaryButton>
        }
      />
      <div className="hv-more-aside rounded-lg border border-line">
        <table className="w-full shrink-0 border-collapse">
          <thead>
            <tr>
              {headers.map((header, i) => (
                <th
                  key={i}
                  scope="col"
                  className="min-w-35 border-line border-r bg-quiet p-3 text-left align-bottom font-normal last:border-r-0"
                >
                  <div className="text-muted text-small">csv column</div>
                  <div className="max-w-60 truncate font-semibold" title={header}>
                    {header || <span className="font-normal text-muted">(unnamed)</span>}
                  </div>
                  <TargetMenu
                    header={header}
                    value={mapping[i] ?? SKIP_COLUMN}
                    customTargets={customTargets}
                    onChange={(target) => setTarget(i, target)}
                  />
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {rows.map((row, i) => (
              <tr key={i}>
                {headers.map((_, column) => (
                  <td
                    key={column}
                    className="h-8 max-w-60 truncate border-line border-t border-r px-3 last:border-r-0"
                  >
                    <span className={classes(mapping[column] === SKIP_COLUMN && "opacity-40")}>
                      {row[column] || <span className="text-muted">—</span>}
                    </span>
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <div className="flex flex-col gap-1">
        <MappingRequirementHint {...mappingState(mapping)} />
        {skipped && <p className="text-second">{skipped}</p>}
      </div>
    </div>
  );
}

interface TargetMenuProps {
  header: string;
  value: string;
  customTargets: CustomImportTarget[];
  onChange: (target: string) => void;
}

function TargetMenu({ header, value, customTargets, onChange }: TargetMenuProps) {
  return (
    <SelectInput
      aria-label={`Field for ${header || "the unnamed column"}`}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      className={classes("mt-2", value === SKIP_COLUMN && "text-muted!")}
    >
      {IMPORT_TARGETS.map((target) => (
        <option key={target}>{target}</option>
      ))}
      {customTargets.length > 0 && (
        <optgroup label="Your custom fields">
          {customTargets.map((target) => (
            <option key={target.value} value={target.value}>
              {target.name} (custom)
            </option>
          ))}
        </optgroup>
      )}
    </SelectInput>
  );
}

function MappingRequirementHint(state: MappingState) {
  const { hasName, hasEmailOrPhone, mappedCount, skippedCount } = state;
  if (hasName && hasEmailOrPhone) {
    return (
      <p className="flex items-center gap-2 text-second">
        <CircleCheck size={14} className="text-success" />
        {countOf(mappedCount, "column")} mapped{skippedCount > 0 && ` · ${skippedCount} skipped`}.
      </p>
    );
  }
  return (
    <p className="flex items-center gap-2 text-second">
      <ColourDot color="var(--warning)" />
      <span>
        Map at least one column to{" "}
        {hasName ? (
          <>
            <strong>Email</strong> or <strong>Phone</strong> — otherwise contacts can't be matched
            on re-import.
          </>
        ) : (
          <>
            <strong>Name</strong> or <strong>First name</strong>.
          </>
        )}
      </span>
    </p>
  );
}
