/**
 * Creates a record from anywhere: `createRecord("deal", { initialCompanyId })`. The frame shows the dialog above the
 * page, so that areas needn't know each other.
 */
import { useEffect } from "react";
import { create } from "zustand";
import { resetWithSession } from "../api/this-session.ts";

/** Other kinds of record are created on a page, not in a dialog. */
export type CreateKind = "contact" | "deal" | "task" | "meeting";

export interface CreateOptions {
  initialCompanyId?: string;
  initialContactId?: string;
  initialPhone?: string;
  onSaved?: () => void;
}

export interface CreateDialogProps extends CreateOptions {
  open: boolean;
  onClose: () => void;
  onSaved: () => void;
}

interface CreateState {
  /** The open dialog. */
  creating: ({ kind: CreateKind } & CreateOptions) | null;
}

export const useCreateStore = create<CreateState>()(() => ({ creating: null }));
resetWithSession(useCreateStore);

export const createRecord = (kind: CreateKind, options: CreateOptions = {}): void =>
  useCreateStore.setState({ creating: { ...options, kind } });

let subject: CreateOptions = {};

/** Call on a record's page. New records that the user creates from the search are then linked to this record. */
export function useCreateSubject(options: CreateOptions): void {
  useEffect(() => {
    subject = options;
    return () => {
      subject = {};
    };
  });
}

/** A new contact isn't linked to the open record. */
export const createForSubject = (kind: CreateKind): void =>
  createRecord(kind, kind === "contact" ? {} : subject);
