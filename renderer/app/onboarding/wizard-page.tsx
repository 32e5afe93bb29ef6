/** Titles and buttons have the same position in each step. */
import type { ComponentProps, ReactNode } from "react";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import { BrandMark } from "../../ui/brand-mark.tsx";
import { PrimaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { takeFocus } from "../../ui/focus.ts";
import { FormNotice } from "../../ui/form.tsx";

export interface WizardState {
  user: AuthUser;
  /** The number of the step, from 1. */
  step: number;
  steps: number;
  busy: boolean;
  failure: string;
  run: (work: () => Promise<void>) => Promise<void>;
  /** If a colleague has completed the wizard meanwhile, opens the app instead, so that their entries are kept. */
  runUnlessCompleted: (work: () => Promise<void>) => Promise<void>;
  next: () => void;
  /** Runs `before`, completes the wizard, and opens the route. */
  complete: (route: string, before?: () => Promise<void>) => Promise<void>;
}

interface WizardPageProps extends WizardState {
  title: string;
  text?: ReactNode;
  /** One or two buttons, the main one first. */
  buttons: ReactNode;
  note?: ReactNode;
  children?: ReactNode;
}

const COLUMN_CLASS = "mx-auto w-[min(448px,calc(100%-32px))]";

export function WizardPage(props: WizardPageProps) {
  const { step, steps, failure, title, text, buttons, note, children } = props;
  return (
    <div className="flex h-dvh flex-col">
      <Progress step={step} steps={steps} />
      <main className="min-h-0 flex-auto overflow-y-auto">
        <div className={classes(COLUMN_CLASS, "pt-[clamp(8px,10dvh-32px,56px)] pb-8")}>
          <BrandMark height={40} className="mb-4 -ml-1" />
          <h1 ref={takeFocus} tabIndex={-1} className="text-title outline-none">
            {title}
          </h1>
          {text && <p className="mt-1 text-second">{text}</p>}
          {children}
        </div>
      </main>
      {/* Shrinks if the step needs the space. */}
      <footer className="min-h-min shrink-[9999] basis-[34dvh] border-edge border-t bg-counter">
        <div className={classes(COLUMN_CLASS, "py-5")}>
          {failure && (
            <div className="mb-3">
              <FormNotice tone="danger">
                That didn't work. Try again. <span className="text-second">({failure})</span>
              </FormNotice>
            </div>
          )}
          <div className="grid auto-cols-fr gap-3 sm:grid-flow-col">{buttons}</div>
          {note && <p className="mt-2 text-muted text-small">{note}</p>}
        </div>
      </footer>
    </div>
  );
}

function Progress({ step, steps }: { step: number; steps: number }) {
  return (
    <div
      role="img"
      aria-label={`Step ${step} of ${steps}`}
      className="flex justify-center gap-1.5 pt-6 pb-2"
    >
      {Array.from({ length: steps }, (_, index) => (
        <span
          key={index}
          className={classes(
            "h-1.5 rounded-full",
            index + 1 === step ? "w-6 bg-accent" : "w-1.5",
            index + 1 < step && "bg-accent/50",
            index + 1 > step && "bg-edge",
          )}
        />
      ))}
    </div>
  );
}

export function WizardButton({ className, ...button }: ComponentProps<typeof PrimaryButton>) {
  return <PrimaryButton type="button" {...button} className={classes("h-10!", className)} />;
}
