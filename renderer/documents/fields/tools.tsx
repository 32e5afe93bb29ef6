import {
  CalendarClock,
  CalendarDays,
  CaseSensitive,
  ListChecks,
  Signature,
  SquareCheck,
  Text,
  Type,
  UserRound,
} from "lucide-react";
import { SIGNING_FIELDS, type SigningFieldType } from "../../../domain/signing.ts";
import { classes } from "../../ui/classes.ts";
import type { IconType } from "../../ui/icon.tsx";

const ICONS: Record<SigningFieldType, IconType> = {
  signature: Signature,
  initials: CaseSensitive,
  name: UserRound,
  date: CalendarDays,
  text: Type,
  checkbox: SquareCheck,
  answer_date: CalendarClock,
  long_text: Text,
  choice: ListChecks,
};
const TYPES = Object.keys(ICONS) as SigningFieldType[];

interface FieldToolsProps {
  who: string;
  /** The type that the next click on a page places. */
  armed: SigningFieldType | null;
  onArm: (type: SigningFieldType | null) => void;
  /** Places a field at once, for users without a pointer. */
  onPlace: (type: SigningFieldType) => void;
}

export const FieldTools = ({ who, armed, onArm, onPlace }: FieldToolsProps) => (
  <section>
    <h2 className="mb-2 font-semibold">Add a field for {who}</h2>
    <div className="grid grid-cols-2 gap-1.5">
      {TYPES.map((type) => {
        const Icon = ICONS[type];
        const isArmed = type === armed;
        return (
          <button
            key={type}
            type="button"
            aria-pressed={isArmed}
            onClick={({ detail }) => {
              const isByKeys = detail === 0;
              if (isByKeys) onPlace(type);
              else onArm(isArmed ? null : type);
            }}
            className={classes(
              "flex min-h-7 items-center gap-1.5 rounded-md border px-2 py-0.5 text-left font-medium leading-4 transition-colors",
              isArmed
                ? "border-ink bg-ink text-sheet"
                : "border-edge bg-sheet hover:border-edge-strong hover:bg-quiet",
            )}
          >
            <Icon size={14} className={classes("shrink-0", !isArmed && "text-second")} />
            {SIGNING_FIELDS[type].label}
          </button>
        );
      })}
    </div>
    <p className="mt-2 text-muted text-small group-has-[[data-field]:focus-visible]:hidden">
      {armed
        ? `Now click on the page where the ${SIGNING_FIELDS[armed].label.toLowerCase()} goes.`
        : "Pick a field, then click on the page to place it. Drag to move; drag the corner to resize."}
    </p>
    <p className="mt-2 hidden text-muted text-small group-has-[[data-field]:focus-visible]:block">
      The arrow keys move this field, with Shift they resize it. Delete removes it.
    </p>
  </section>
);
