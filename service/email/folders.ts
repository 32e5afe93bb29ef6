/** Which folders of a mail server are read, and as what. */
import type { ListResponse } from "imapflow";
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import type { Folder } from "./folder-state.ts";

const DEALT_WITH = ["\\Junk", "\\Trash"];
const UNREAD = [...DEALT_WITH, "\\Drafts", "\\All", "\\Flagged"];
/**
 * Other programs keep these beside the mail, some named in the language of the mailbox. On most servers people put mail into
 * folders of such names, too; Microsoft's fill them with appointments and addresses.
 */
const NO_MAIL =
  /^(INBOX[./])?(calendar|calendrier|calend[aá]rio|kalender|contacts|contactos|contatti|kontakte|tasks|tâches|tareas|aufgaben|notes|notas|notizen|journal|templates|outbox)([./]|$)/i;
const MOST_FOLDERS = 2_000;

interface Folders {
  /** To be read, in this order. */
  folders: Folder[];
  /** The paths of the trash and the like. */
  dealtWith: string[];
  folders_left_out: number;
}

/**
 * The inbox first, then what was sent, then wherever else mail is kept. A provider that has everything in one folder shows
 * the same messages in all the others.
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
    if (UNREAD.includes(specialUse) || (isMicrosoft && NO_MAIL.test(path))) return undefined;
    return "archive";
  };
  const order = ["inbox", "sent", "archive"];
  const there = list.filter(({ flags }) => !flags.has("\\Noselect") && !flags.has("\\NonExistent"));
  const folders = there
    .flatMap((entry) => {
      const { path, status } = entry;
      const folder = kindOf(entry);
      return folder ? [{ path, folder, status, isOthersOnly: NO_MAIL.test(path) }] : [];
    })
    .sort((a, b) => order.indexOf(a.folder) - order.indexOf(b.folder));
  return {
    folders: folders.slice(0, MOST_FOLDERS),
    dealtWith: there
      .filter(({ specialUse = "" }) => DEALT_WITH.includes(specialUse))
      .map(({ path }) => path),
    folders_left_out: Math.max(0, folders.length - MOST_FOLDERS),
  };
}
