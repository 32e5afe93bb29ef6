import type { ComponentProps, ReactNode } from "react";
import { BrandMark } from "../../ui/brand-mark.tsx";
import { FormField, FormNotice } from "../../ui/form.tsx";
import { TextInput } from "../../ui/input.tsx";

interface AuthCardProps {
  title: string;
  sub?: ReactNode;
  children: ReactNode;
  footer: ReactNode;
}

export function AuthCard({ title, sub, children, footer }: AuthCardProps) {
  return (
    // The top of the card has the same position on all screens, so that a message doesn't move the fields.
    <main
      ref={scrollToTop}
      className="grid min-h-dvh grid-cols-[1fr_min(400px,calc(100%-32px))_1fr] grid-rows-[max(8px,calc((100dvh-553px)*5/11))_auto_auto_minmax(8px,1fr)]"
    >
      <div
        aria-hidden="true"
        className="col-span-full row-[3/-1] border-edge border-t bg-counter"
      />
      <section
        aria-labelledby="auth-title"
        className="col-start-2 row-start-2 rounded-t-lg border border-edge border-b-0 bg-sheet px-8 pt-8 pb-7 [@media(height<640px)]:py-5"
      >
        <BrandMark height={34} className="-ml-1" />
        <h1 id="auth-title" className="mt-4 text-title">
          {title}
        </h1>
        {sub && <p className="text-second">{sub}</p>}
        <div className="mt-6">{children}</div>
      </section>
      <footer className="col-start-2 row-start-3 flex flex-col items-center gap-2 rounded-b-lg border border-edge border-t-line bg-quiet py-4 text-second">
        {footer}
      </footer>
    </main>
  );
}

/** In a low window, the previous screen may have been scrolled. */
const scrollToTop = () => scrollTo(0, 0);

interface AuthFieldProps extends ComponentProps<"input"> {
  label: string;
  hint?: string;
  error?: string;
}

export function AuthField({ label, hint, error, ...input }: AuthFieldProps) {
  const name = hint ? (
    <>
      {label} <span className="ml-0.5 font-normal text-muted">{hint}</span>
    </>
  ) : (
    label
  );
  return (
    <FormField label={name} error={error}>
      <TextInput {...input} className="h-10!" />
    </FormField>
  );
}

export function AuthErrorBox({ children, help }: { children: ReactNode; help?: ReactNode }) {
  return (
    <FormNotice tone="danger">
      {children}
      {help && <div className="mt-2 border-danger/25 border-t pt-2">{help}</div>}
    </FormNotice>
  );
}

export function TextLink({ className = "", ...button }: ComponentProps<"button">) {
  return (
    <button
      type="button"
      {...button}
      className={`rounded-sm font-semibold text-ink not-disabled:hover:underline disabled:opacity-40 ${className}`}
    />
  );
}
