/** Opens the system's file dialogs through the browser. */
import type { DevtoolsPipe } from "./devtools-pipe.ts";
import type { PageTarget } from "./own-window.ts";

interface RemoteObject {
  objectId?: string;
}

/** This text runs in the page. */
const ASK_FOR_FILES = `(input) => new Promise((resolve) => {
  const chooser = Object.assign(document.createElement("input"), input);
  chooser.addEventListener("change", () => resolve([...chooser.files]));
  chooser.addEventListener("cancel", () => resolve([]));
  chooser.click();
})`;

/** Returns the paths of the chosen files. Scripts of the page itself can't read them. */
export async function chooseInPage(
  { pipe, session }: PageTarget,
  accept: string,
  multiple: boolean,
): Promise<string[]> {
  const send = <T>(method: string, params: object) => pipe.send<T>(method, params, session);
  const { result: files } = await send<{ result: RemoteObject }>("Runtime.evaluate", {
    expression: `(${ASK_FOR_FILES})(${JSON.stringify({ type: "file", accept, multiple })})`,
    // Browsers open the dialog only after an action of the user.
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
 * Milliseconds. The browser reports a failed save like a cancelled one, but only the failed one has another report just
 * before, when the user chooses a folder.
 */
const JUST_REPORTED_MS = 300;

/** Returns the path where the user has saved the download, or null if they have cancelled it. */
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
      else if (now - reportedAt > JUST_REPORTED_MS) resolve(null);
      else reject(new Error(NOT_SAVED));
    });
    pipe.closed.then(() => reject(new Error("The window was closed.")));
  });
}

export const NOT_SAVED =
  "The file could not be saved there. The disk may be full, or the folder closed to you.";
