/** What a page shows while loading, without content, or after an error. */
import { CircleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { PrimaryButton, SecondaryButton } from "../ui/button.tsx";
import { classes } from "../ui/classes.ts";
import { useEarlyText } from "../ui/early-text.ts";
import { IconTile, type IconType } from "../ui/icon.tsx";
import { StatusPill, type Tone } from "../ui/pill.tsx";
import { usePoll } from "../ui/use-poll.ts";
import { joinLabels } from "./partial-load.ts";

/** Longer than any request may take. */
const RETRY_MS = 40_000;

export function Badge({ tone, children }: { tone: Tone | "accent"; children: ReactNode }) {
  return <StatusPill tone={tone}>{children}</StatusPill>;
}

interface EmptyStateProps {
  icon?: IconType;
  title: ReactNode;
  hint?: ReactNode;
  actionLabel?: string;
  onAction?: () => void;
  secondaryLabel?: string;
  onSecondary?: () => void;
  /** Replaces both buttons. */
  action?: ReactNode;
  variant?: "card" | "plain";
  tone?: "default" | "error";
  className?: string;
}

export function EmptyState(props: EmptyStateProps) {
  const { title, hint, variant = "card", tone, className } = props;
  const failed = tone === "error";
  const icon = props.icon ?? (failed ? CircleAlert : undefined);
  return (
    <div
      role={failed ? "alert" : undefined}
      className={classes(
        "flex flex-col items-center px-4 text-center",
        variant === "card"
          ? "mx-(--content-inset) mt-3.5 rounded-lg border border-line bg-sheet py-14"
          : "py-12",
        className,
      )}
    >
      {icon && (
        <IconTile icon={icon} size={36} colour={failed ? "danger" : "neutral"} className="mb-3" />
      )}
      <h2 className="text-lead">{title}</h2>
      {hint && <p className="mt-1 max-w-90 text-second">{hint}</p>}
      <Actions {...props} />
    </div>
  );
}

function Actions(props: EmptyStateProps) {
  const { action, actionLabel, onAction, secondaryLabel, onSecondary } = props;
  const primary = actionLabel && onAction && (
    <PrimaryButton type="button" onClick={onAction}>
      {actionLabel}
    </PrimaryButton>
  );
  const secondary = secondaryLabel && onSecondary && (
    <SecondaryButton onClick={onSecondary}>{secondaryLabel}</SecondaryButton>
  );
  if (!action && !primary && !secondary) return null;
  return (
    <div className="mt-5 flex flex-wrap justify-center gap-2">
      {action ?? (
        <>
          {primary}
          {secondary}
        </>
      )}
    </div>
  );
}

interface PageAwaitedProps {
  load:
    | { state: "loading"; reload: () => void }
    | { state: "failed"; error: string; reload: () => void };
}

export function PageLoading() {
  useEarlyText();
  return <p className="animate-late py-20 text-center text-muted">Loading…</p>;
}

/** Replaces a page that is loading or couldn't be loaded. */
export function PageAwaited({ load }: PageAwaitedProps) {
  if (load.state === "loading") return <PageLoading />;
  return (
    <EmptyState
      tone="error"
      variant="plain"
      title={load.error}
      actionLabel="Try again"
      onAction={load.reload}
    />
  );
}

/** Tries again regularly, so that the page recovers when the connection is back. */
export function useRetry(isFailed: boolean, retry: () => void): void {
  usePoll(() => isFailed && retry(), RETRY_MS);
}

interface LoadFailureBannerProps {
  failed: readonly string[];
  onRetry: () => void;
  className?: string;
}

export function LoadFailureBanner({ failed, onRetry, className }: LoadFailureBannerProps) {
  useRetry(failed.length > 0, onRetry);
  if (failed.length === 0) return null;
  return (
    <div
      role="alert"
      className={classes(
        "flex items-center gap-2 rounded-md border border-danger-edge bg-danger/6 px-3 py-2 text-danger",
        className,
      )}
    >
      <CircleAlert size={16} />
      <span className="min-w-0 flex-1">
        Couldn't load {joinLabels(failed)}. What's shown may be incomplete.
      </span>
      <button type="button" onClick={onRetry} className="shrink-0 font-medium underline">
        Try again
      </button>
    </div>
  );
}
