/** What the desktop and the account service say to each other about notices. */

/** The kinds of notification that are switched off. */
export interface NotificationPrefs {
  off: string[];
}

/** How far a desktop has been told of new messages; it hands the cursor back as it came. */
export interface MessageCursor {
  sms: string;
  email: string;
}

export interface NewMessages {
  cursor: MessageCursor;
  sms: { from: string | null; preview: string; thread_key: string }[];
  email: { from: string | null; subject: string | null }[];
}
