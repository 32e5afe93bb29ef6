/** The system's own file dialogs, as the browser shows them for its pages. */
import type { DevtoolsPipe } from "./devtools-pipe.ts";
import type { PageTarget } from "./own-window.ts";

interface RemoteObject {
  objectId?: string;
}

/** Runs in the page, as text. */
const ASK_FOR_FILES = `(input) => new Promise((resolve) => {
  const chooser = Object.assign(document.createElement("input"), input);
  chooser.addEventListener("change", () => resolve([...chooser.files]));
  chooser.addEventListener("cancel", () => resolve([]));
  chooser.click();
})`;

/** Answers the paths, which a page itself never learns. */
export async function chooseInPage(
  { pipe, session }: PageTarget,
  accept: string,
  multiple: boolean,
): Promise<string[]> {
  const send = <T>(method: string, params: object) => pipe.send<T>(method, params, session);
  const { result: files } = await send<{ result: RemoteObject }>("Runtime.evaluate", {
    expression: `(${ASK_FOR_FILES})(${JSON.stringify({ type: "file", accept, multiple })})`,
    // Only as the user's own doing may a page open the dialog.
    userGesture: true,
    awaitPromise: true,
  });
  const { result: items } = await send<{ result: { name: string; value?: RemoteObject }[] }>(
    "Runtime.getProperties",
    { objectId: files.objectId, ownProperties: true },
  );
  const chosen = items.filter(({ name }) => /^\d+$/.test(name));
  return Promise.all(
    chosen.map(async ({ value }) => {
      const file = { objectId: value?.objectId };
      return (await send<{ path: string }>("DOM.getFileInfo", file)).path;
    }),
  );
}

/**
 * A save that fails looks like one that the user calls off, but for the time: the browser reports once more when a
 * place is chosen, and is silent while the dialog stands open.
 */
const JUST_REPORTED = 300;

/** Answers where the user saved the download, or null when it was cancelled. */
export function followDownload(
  pipe: Pick<DevtoolsPipe, "onEvent" | "closed">,
  url: string,
): Promise<string | null> {
  return new Promise((resolve, reject) => {
    let download: unknown;
    let reportedAt = 0;
    const stopListening = pipe.onEvent(({ method, params }) => {
      if (method === "Browser.downloadWillBegin" && params.url === url) download = params.guid;
      if (method !== "Browser.downloadProgress" || params.guid !== download) return;
      const now = performance.now();
      if (params.state === "inProgress") {
        reportedAt = now;
        return;
      }
      stopListening();
      if (params.state === "completed") resolve(String(params.filePath));
      else if (now - reportedAt > JUST_REPORTED) resolve(null);
      else reject(new Error(NOT_SAVED));
    });
    pipe.closed.then(() => reject(new Error("The window was closed.")));
  });
}

export const NOT_SAVED =
  "The file could not be saved there. The disk may be full, or the folder closed to you.";
