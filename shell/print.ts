/** Prints HTML to PDF. Each document gets its own headless browser. */
import { spawn } from "node:child_process";
import { rm } from "node:fs/promises";
import { commonFlags } from "./browser.ts";
import { temporaryProfile } from "./browser-profile.ts";
import { connectPipe, type DevtoolsPipe, PIPE_STDIO } from "./devtools-pipe.ts";
import type { PrintOptions } from "./shell.ts";

const INCHES = { letter: [8.5, 11], a4: [8.27, 11.69] } as const;

export async function printToPdf(
  executable: string,
  html: string,
  options: PrintOptions = {},
): Promise<Uint8Array> {
  const profile = temporaryProfile(executable, "print");
  const browser = spawn(
    executable,
    ["--headless", "--remote-debugging-pipe", `--user-data-dir=${profile}`, ...commonFlags()],
    { stdio: [...PIPE_STDIO] },
  );
  const pipe = connectPipe(browser);
  try {
    const { targetId } = await pipe.send<{ targetId: string }>("Target.createTarget", {
      url: "about:blank",
    });
    const { sessionId } = await pipe.send<{ sessionId: string }>("Target.attachToTarget", {
      targetId,
      flatten: true,
    });
    // Records may contain scripts of strangers.
    await pipe.send("Emulation.setScriptExecutionDisabled", { value: true }, sessionId);
    // A browser in a sandbox can't read files of ours, and would print an empty page.
    await pipe.send("Page.setDocumentContent", { frameId: targetId, html }, sessionId);
    const { stream } = await pipe.send<{ stream: string }>(
      "Page.printToPDF",
      printParameters(options),
      sessionId,
    );
    return await contentOf(pipe, sessionId, stream);
  } finally {
    await pipe.send("Browser.close").catch(() => {});
    await pipe.closed;
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}

const PIECE_BYTES = 1024 * 1024;

/** In pieces, because a single large message would block the program. */
async function contentOf(pipe: DevtoolsPipe, sessionId: string, handle: string): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for (let isOver = false; !isOver; ) {
    const { data, eof } = await pipe.send<{ data: string; eof: boolean }>(
      "IO.read",
      { handle, size: PIECE_BYTES },
      sessionId,
    );
    pieces.push(Buffer.from(data, "base64"));
    isOver = eof;
  }
  return Buffer.concat(pieces);
}

function printParameters(options: PrintOptions): object {
  const { paper = "letter", margins, headerHtml, footerHtml } = options;
  const [paperWidth, paperHeight] = INCHES[paper];
  const { top, bottom, left, right } = margins ?? { top: 0.4, bottom: 0.4, left: 0.4, right: 0.4 };
  return {
    transferMode: "ReturnAsStream",
    paperWidth,
    paperHeight,
    marginTop: top,
    marginBottom: bottom,
    marginLeft: left,
    marginRight: right,
    printBackground: true,
    displayHeaderFooter: Boolean(headerHtml || footerHtml),
    headerTemplate: headerHtml ?? "<span></span>",
    footerTemplate: footerHtml ?? "<span></span>",
  };
}
