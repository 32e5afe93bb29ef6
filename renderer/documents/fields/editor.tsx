/**
 * Places fields for signers on the pages of a PDF. The pages scroll together with everything above them in the nearest
 * `FieldDesk`. The column beside them stays in place.
 */
import { type ReactNode, useRef, useState } from "react";
import type { PdfPageSize, SigningField } from "../../../domain/api/documents.ts";
import type { SigningFieldType } from "../../../domain/signing.ts";
import { PdfPages, type Spot } from "../pdf/pages.tsx";
import { FieldBox } from "./box.tsx";
import { type Marks, newField, signerColour, signerName } from "./marks.ts";
import { FieldProperties } from "./properties.tsx";
import { Signers } from "./signers.tsx";
import { FieldTools } from "./tools.tsx";

/** Scrolls its content, which can use its height as `cqh`. */
export const FieldDesk = ({ children }: { children: ReactNode }) => (
  <div className="min-h-0 flex-1 overflow-y-auto [container-type:size]">{children}</div>
);

interface SigningFieldEditorProps {
  /** Null while the file loads. */
  pdf: Uint8Array | null;
  /** The sizes of the pages, if they are known before the PDF is opened. */
  pages?: readonly PdfPageSize[];
  marks: Marks;
  onChange: (marks: Marks) => void;
}

export function SigningFieldEditor({
  pdf,
  pages: sizes,
  marks,
  onChange,
}: SigningFieldEditorProps) {
  const { roles, fields } = marks;
  const [chosen, setActive] = useState("");
  const active = roles.find(({ key }) => key === chosen)?.key ?? roles[0]?.key ?? "client";
  const [armed, arm] = useState<SigningFieldType | null>(null);
  const [selected, select] = useState<string | null>(null);
  const placedId = useRef<string | null>(null);
  const pages = useRef<HTMLDivElement>(null);
  const selectedField = fields.find(({ id }) => id === selected);

  const setFields = (next: SigningField[]) => onChange({ roles, fields: next });
  const change = (id: string, change: Partial<SigningField>) =>
    setFields(fields.map((field) => (field.id === id ? { ...field, ...change } : field)));
  function place(type: SigningFieldType, spot: Spot) {
    const field = newField(type, active, spot);
    placedId.current = field.id;
    setFields([...fields, field]);
    select(field.id);
    arm(null);
  }
  function remove(id: string) {
    setFields(fields.filter((field) => field.id !== id));
    select(null);
    // The focused field is gone. From here, the Tab key leads to the other fields.
    pages.current?.focus({ preventScroll: true });
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only handles Escape for the elements inside
    <div
      onKeyDown={({ key }) => {
        if (key !== "Escape") return;
        arm(null);
        select(null);
      }}
      className="group flex items-stretch max-sm:flex-col"
    >
      <aside className="w-85 shrink-0 border-line border-r max-lg:w-70 max-sm:w-full max-sm:border-r-0 max-sm:border-b">
        <div className="sticky top-0 flex max-h-[100cqh] flex-col gap-4 overflow-y-auto px-(--content-inset) py-4 max-sm:static max-sm:max-h-none">
          <Signers marks={marks} active={active} onActivate={setActive} onChange={onChange} />
          <FieldTools
            who={signerName(roles, active)}
            armed={armed}
            onArm={arm}
            onPlace={(type) => place(type, middleInSight(pages.current))}
          />
          {selectedField && (
            <FieldProperties
              field={selectedField}
              roles={roles}
              onChange={(changes) => change(selectedField.id, changes)}
              onDelete={() => remove(selectedField.id)}
            />
          )}
        </div>
      </aside>
      <div
        ref={pages}
        tabIndex={-1}
        className={`min-w-0 flex-1 bg-desk outline-none px-(--content-inset) pt-5 pb-10 ${armed ? "cursor-crosshair" : ""}`}
      >
        <PdfPages
          data={pdf}
          sizes={sizes}
          onPress={(spot) => (armed ? place(armed, spot) : select(null))}
          overlay={(page) =>
            fields
              .filter((field) => field.page === page)
              .map((field) => (
                <FieldBox
                  key={field.id}
                  field={field}
                  colour={signerColour(roles, field.role)}
                  who={signerName(roles, field.role)}
                  isSelected={field.id === selected}
                  takesFocus={field.id === placedId.current}
                  onSelect={() => {
                    placedId.current = null;
                    select(field.id);
                  }}
                  onChange={(box) => change(field.id, box)}
                  onDelete={() => remove(field.id)}
                />
              ))
          }
        />
      </div>
    </div>
  );
}

/** Returns the middle of the visible part, for users who place fields with the keyboard. */
function middleInSight(pages: HTMLElement | null): Spot {
  const middle = innerHeight / 2;
  for (const page of pages?.querySelectorAll("[data-page]") ?? []) {
    const { top, bottom, height } = page.getBoundingClientRect();
    if (bottom < middle) continue;
    return {
      page: Number(page.getAttribute("data-page")),
      x: 0.5,
      y: Math.max(0, (middle - top) / height),
    };
  }
  return { page: 0, x: 0.5, y: 0.5 };
}
