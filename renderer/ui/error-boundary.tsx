/** Shows a message in place of a screen that crashed. The rest of the window keeps working. */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { SecondaryButton } from "./button.tsx";

interface ErrorBoundaryProps {
  /** When this changes, such as the path, a crashed screen is rendered again. */
  resetKey?: string;
  children: ReactNode;
}

interface ErrorBoundaryState {
  crashed: boolean;
  message: string;
}

const SOUND: ErrorBoundaryState = { crashed: false, message: "" };

/** React offers error boundaries only as classes. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state = SOUND;

  static getDerivedStateFromError(failure: unknown): ErrorBoundaryState {
    return { crashed: true, message: failure instanceof Error ? failure.message : "" };
  }

  override componentDidCatch(failure: unknown, { componentStack }: ErrorInfo): void {
    const message = failure instanceof Error ? failure.message : failure;
    console.error("[ErrorBoundary] screen crashed:", message, componentStack);
  }

  override componentDidUpdate(before: ErrorBoundaryProps): void {
    if (this.state.crashed && before.resetKey !== this.props.resetKey) this.setState(SOUND);
  }

  override render(): ReactNode {
    const { crashed, message } = this.state;
    if (!crashed) return this.props.children;
    return (
      <div
        role="alert"
        className="flex min-h-full flex-col items-center justify-center gap-2 p-6 text-center"
      >
        <h2 className="text-lead">This screen ran into a problem</h2>
        <p className="max-w-90 text-second">
          The rest of the app is fine — your data is untouched. Reloading usually clears it.
        </p>
        {message && <p className="max-w-150 break-words text-muted text-small">{message}</p>}
        <SecondaryButton className="mt-3" onClick={() => this.setState(SOUND)}>
          Try again
        </SecondaryButton>
      </div>
    );
  }
}
