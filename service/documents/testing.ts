/** An account with a contact, and a PDF of one page to sign. */
import { degrees, PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import type { SignerRole, SigningField, SigningRequestReply } from "../../domain/api/documents.ts";
import type { ServiceOptions } from "../create-service.ts";
import { testService } from "../testing.ts";

export async function somePdf(turns: number[] = [0]): Promise<Uint8Array> {
  const document = await PDFDocument.create();
  const font = await document.embedFont(StandardFonts.Helvetica);
  for (const turn of turns) {
    const page = document.addPage([595, 842]);
    page.setCropBox(50, 80, 450, 700);
    page.setRotation(degrees(turn));
    page.drawText(`Turned by ${turn}`, { x: 120, y: 400, size: 20, font });
  }
  return document.save();
}

export const field = (fields: Partial<SigningField> = {}): SigningField => ({
  id: `f${Math.random()}`,
  type: "signature",
  role: "client",
  page: 0,
  x: 0.1,
  y: 0.2,
  w: 0.28,
  h: 0.05,
  required: true,
  label: null,
  ...fields,
});

export const client: SignerRole = { key: "client", label: "Client", order: 1 };
export const second: SignerRole = { key: "signer2", label: "Manager", order: 2 };
export const me: SignerRole = { key: "me", label: "Me", order: 3, is_sender: true };

export async function signingAccount(options: Partial<ServiceOptions> = {}) {
  const halvery = testService(options);
  const user = await halvery.signUp("joinery@shop.test");
  const { call } = user;
  const created = await call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    last_name: "Tessier",
    email: "ada@tessier.test",
  });
  const contact = created.body.contact.id;
  const file = { name: "Lease.pdf", b64: Buffer.from(await somePdf()).toString("base64") };
  const detail = async (id: string) =>
    (await call<SigningRequestReply>("GET", `/documents/requests/${id}`)).body;

  return {
    halvery,
    ...user,
    get account() {
      return user.account;
    },
    contact,
    file,
    detail,
    /** Adds one signature field for each role, unless `fields` are given. */
    async send(fields: Record<string, unknown> = {}, roles = [client]) {
      const signatureFields = roles.map(({ key }) => field({ id: `sign-${key}`, role: key }));
      const people = [
        { role: "client", contact_id: contact },
        { role: "signer2", name: "Ben Okafor", email: "ben@okafor.test" },
      ];
      const signers = people.filter(({ role }) => roles.some(({ key }) => key === role));
      const body = {
        file,
        roles,
        fields: signatureFields,
        ordered: false,
        message: null,
        signers,
        ...fields,
      };
      const reply = await call<{ request: { id: string }; message: string }>(
        "POST",
        "/documents/requests",
        body,
      );
      return { ...reply, id: reply.body.request?.id };
    },
    /** Returns the paths of the links for all signers whose turn it is. */
    async links(id: string): Promise<string[]> {
      const { signers } = await detail(id);
      const all = await Promise.all(
        signers.map((signer) =>
          call<{ url?: string }>("POST", `/documents/requests/${id}/link`, {
            signer_id: signer.id,
          }),
        ),
      );
      return all.flatMap(({ body }) => (body.url ? [new URL(body.url).pathname] : []));
    },
    /** Requests a page as a guest. With a body, it is a POST. */
    async guest(path: string, body?: object) {
      const answer = await halvery.service.fetch(
        new Request(new URL(path, "http://localhost"), {
          method: body ? "POST" : "GET",
          headers: body ? { "content-type": "application/json" } : {},
          body: body && JSON.stringify(body),
        }),
        "203.0.113.7",
      );
      return { status: answer.status, headers: answer.headers, text: await answer.text() };
    },
  };
}
