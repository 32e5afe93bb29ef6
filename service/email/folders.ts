/** Decides which folders of a mail server are read, and as which kind. */
import type { ListResponse } from "imapflow";
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import type { Folder } from "./folder-state.ts";

const JUNK_AND_TRASH = ["\\Junk", "\\Trash"];
const SKIPPED = [...JUNK_AND_TRASH, "\\Drafts", "\\All", "\\Flagged"];
/**
 * Folders in which other programs keep notes, appointments and the like, sometimes with names in the mailbox's
 * language. On most servers such folders may also contain emails. Microsoft's servers fill them with appointments and
 * addresses.
 */
const OTHER_CONTENT =
  /^(INBOX[./])?(calendar|calendrier|calend[aá]rio|kalender|contacts|contactos|contatti|kontakte|tasks|tâches|tareas|aufgaben|notes|notas|notizen|journal|templates|outbox)([./]|$)/i;
const MAX_FOLDERS = 2_000;

interface Folders {
  folders: Folder[];
  /** Paths of folders. */
  junkAndTrash: string[];
  folders_left_out: number;
}

/**
 * Returns the inbox first, then the sent emails, then all other folders. If a provider has a folder with all emails,
 * the other folders only contain the same messages and are left out.
 */
export async function foldersOf(client: ImapFlow): Promise<Folders> {
  const list = await client.list({
    statusQuery: {
      messages: true,
      uidNext: true,
      uidValidity: true,
      highestModseq: true,
      unseen: !client.capabilities.has("CONDSTORE"),
    },
  });
  const isMicrosoft = /microsoft/i.test(`${client.greeting} ${client.serverInfo?.name}`);
  const all = list.find(({ specialUse }) => specialUse === "\\All");
  const kindOf = ({ path, specialUse = "" }: ListResponse): Folder["folder"] | undefined => {
    if (path.toUpperCase() === "INBOX") return "inbox";
    if (specialUse === "\\Sent") return "sent";
    if (all) return path === all.path ? "archive" : undefined;
    if (SKIPPED.includes(specialUse) || (isMicrosoft && OTHER_CONTENT.test(path))) return undefined;
    return "archive";
  };
  const order = ["inbox", "sent", "archive"];
  const existing = list.filter(
    ({ flags }) => !flags.has("\\Noselect") && !flags.has("\\NonExistent"),
  );
  const folders = existing
    .flatMap((entry) => {
      const { path, status } = entry;
      const folder = kindOf(entry);
      return folder ? [{ path, folder, status, isOnlyFromOthers: OTHER_CONTENT.test(path) }] : [];
    })
    .sort((a, b) => order.indexOf(a.folder) - order.indexOf(b.folder));
  return {
    folders: folders.slice(0, MAX_FOLDERS),
    junkAndTrash: existing
      .filter(({ specialUse = "" }) => JUNK_AND_TRASH.includes(specialUse))
      .map(({ path }) => path),
    folders_left_out: Math.max(0, folders.length - MAX_FOLDERS),
  };
}
