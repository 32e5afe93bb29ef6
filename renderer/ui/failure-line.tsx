/**
 * One line about a part of the page that didn't load:
 *
 *   <FailureLine onRetry={texts.reload}>The texts didn’t load ({texts.error}).</FailureLine>
 */
import type { ReactNode } from "react";

interface FailureLineProps {
  onRetry: () => void;
  className?: string;
  children: ReactNode;
}

export const FailureLine = ({ onRetry, className = "text-danger", children }: FailureLineProps) => (
  <p role="alert" className={className}>
    {children}{" "}
    <button type="button" onClick={onRetry} className="font-medium underline">
      Try again
    </button>
  </p>
);
