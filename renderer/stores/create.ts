/**
 * Beginning a record from anywhere: `createRecord("deal", { initialCompanyId })`. The frame shows the dialog over the
 * page, so that no area has to know another's.
 */
import { useEffect } from "react";
import { create } from "zustand";
import { forgetWithSession } from "../api/this-session.ts";

/** The others have pages for it instead of dialogs. */
export type CreateKind = "contact" | "deal" | "task" | "meeting";

export interface CreateOptions {
  initialCompanyId?: string;
  initialContactId?: string;
  /** Of a new contact. */
  initialPhone?: string;
  /** After it was stored. */
  onSaved?: () => void;
}

/** What such a dialog takes. */
export interface CreateDialogProps extends CreateOptions {
  open: boolean;
  onClose: () => void;
  onSaved: () => void;
}

interface CreateState {
  /** The one that is open. */
  creating: ({ kind: CreateKind } & CreateOptions) | null;
}

export const useCreateStore = create<CreateState>()(() => ({ creating: null }));
forgetWithSession(useCreateStore);

export const createRecord = (kind: CreateKind, options: CreateOptions = {}): void =>
  useCreateStore.setState({ creating: { ...options, kind } });

let subject: CreateOptions = {};

/** For the page that shows a record: what is begun by the search meanwhile is begun for it. */
export function useCreateSubject(options: CreateOptions): void {
  useEffect(() => {
    subject = options;
    return () => {
      subject = {};
    };
  });
}

/** Somebody new has nothing to do with whoever shows. */
export const createForSubject = (kind: CreateKind): void =>
  createRecord(kind, kind === "contact" ? {} : subject);
