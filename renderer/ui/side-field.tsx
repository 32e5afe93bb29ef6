/** A field with its label at the left, for the column beside a document. */
import type { ReactNode } from "react";

interface SideFieldProps {
  label: string;
  id: string;
  error?: string | null;
  children: ReactNode;
}

export const SideField = ({ label, id, error, children }: SideFieldProps) => (
  <div className="grid grid-cols-[80px_minmax(0,1fr)] items-center gap-x-2">
    <label htmlFor={id} className="font-medium text-second text-small">
      {label}
    </label>
    {children}
    {error && (
      <p role="alert" className="col-start-2 mt-1 text-danger text-small">
        {error}
      </p>
    )}
  </div>
);
