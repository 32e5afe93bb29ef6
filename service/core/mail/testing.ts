/** A mail server for tests that keeps the emails it gets. */
import { type AddressInfo, createServer } from "node:net";
import { createInterface } from "node:readline";
import PostalMime, { type Email } from "postal-mime";
import { onTestFinished } from "vitest";

export interface MailSink {
  url: string;
  mails(): Promise<Email[]>;
}

/** On a command that begins with `line`, the server sends `answer`, or closes the connection if there is none. */
export async function mailSink(line?: string, answer?: string): Promise<MailSink> {
  const taken: string[] = [];
  const server = createServer((socket) => {
    socket.write("220 ready\r\n");
    socket.on("error", () => {});
    let text: string[] | undefined;
    createInterface(socket).on("line", (got) => {
      // SMTP doubles a dot at the start of a line.
      if (text && got !== ".") return void text.push(got.replace(/^\./, ""));
      if (line !== undefined && got.startsWith(line)) {
        return answer ? socket.write(`${answer}\r\n`) : socket.destroy();
      }
      if (text) taken.push(text.join("\r\n"));
      text = got === "DATA" ? [] : undefined;
      socket.write(text ? "354 go on\r\n" : "250 ok\r\n");
    });
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return {
    url: `smtp://127.0.0.1:${(server.address() as AddressInfo).port}`,
    mails: () => Promise.all(taken.map((mail) => PostalMime.parse(mail))),
  };
}
