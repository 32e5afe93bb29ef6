/** Parts of a form: labelled fields, a grid of two columns, and notices. */
import {
  type ComponentProps,
  cloneElement,
  isValidElement,
  type ReactElement,
  type ReactNode,
  useId,
  useState,
} from "react";
import { classes } from "./classes.ts";
import { AS_TYPED, TextInput } from "./input.tsx";

interface FormFieldProps {
  /** Without a label, give the field an `aria-label`. */
  label?: ReactNode;
  required?: boolean;
  error?: ReactNode;
  hint?: ReactNode;
  /** Takes both columns of a `FieldGrid`. */
  span?: boolean;
  className?: string;
  children: ReactNode;
}

type Field = ReactElement<ComponentProps<"input">>;

export function FormField(props: FormFieldProps) {
  const { label, required, error, hint, span, className, children } = props;
  const ownId = useId();
  const noteId = useId();
  const field = isValidElement(children) ? (children as Field) : null;
  const id = field ? (field.props.id ?? ownId) : undefined;
  const note = error || hint;
  const described = {
    id,
    "aria-describedby": note ? noteId : undefined,
    "aria-invalid": error ? true : field?.props["aria-invalid"],
  };
  return (
    <div className={classes("flex min-w-0 flex-col gap-1", span && "col-span-full", className)}>
      {label && (
        <label htmlFor={id} className="font-medium text-second text-small">
          {label}
          {required && (
            <span aria-hidden="true" className="text-danger">
              {" *"}
            </span>
          )}
        </label>
      )}
      {field ? cloneElement(field, described) : children}
      {note && (
        <div id={noteId} className={classes("text-small", error ? "text-danger" : "text-muted")}>
          {note}
        </div>
      )}
    </div>
  );
}

type SecretFieldProps = Pick<FormFieldProps, "label" | "hint" | "error"> & ComponentProps<"input">;

/** A key or password of another service, hidden until the user clicks "Show". */
export function SecretField({ label, hint, error, ...input }: SecretFieldProps) {
  const [isShown, setShown] = useState(false);
  return (
    <div className="relative">
      <FormField label={label} hint={hint} error={error}>
        <TextInput {...AS_TYPED} {...input} type={isShown ? "text" : "password"} />
      </FormField>
      <button
        type="button"
        onClick={() => setShown(!isShown)}
        className="absolute top-0 right-0 rounded-sm font-medium text-small hover:underline"
      >
        {isShown ? "Hide" : "Show"}
      </button>
    </div>
  );
}

export function FieldGrid({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <div className={classes("grid grid-cols-1 gap-x-4 gap-y-3 md:grid-cols-2", className)}>
      {children}
    </div>
  );
}

const NOTICE_TONES = {
  neutral: "--muted",
  info: "--info",
  success: "--success",
  warn: "--warning",
  danger: "--danger",
};

export function FormNotice(props: { tone?: keyof typeof NOTICE_TONES; children: ReactNode }) {
  const tone = `var(${NOTICE_TONES[props.tone ?? "info"]})`;
  return (
    <div
      role={props.tone === "danger" ? "alert" : undefined}
      style={{
        background: `color-mix(in srgb, ${tone} 6%, transparent)`,
        borderColor: `color-mix(in srgb, ${tone} 30%, transparent)`,
      }}
      className="rounded-md border px-3 py-2 text-body text-ink"
    >
      {props.children}
    </div>
  );
}
