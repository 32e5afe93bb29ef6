import { expect, test } from "vitest";
import { dataDesktop } from "../../io/testing.ts";

const day = new Date().toISOString().slice(0, 10);

async function openDesktop() {
  const desktop = await dataDesktop();
  const add = async (path: string, fields: object) => {
    const { body } = await desktop.client.call<Record<string, { id: string }>>(
      "POST",
      path,
      fields,
    );
    return Object.values(body)[0]?.id ?? "";
  };
  return { ...desktop, add };
}

test("a contact is printed with its notes, tasks and messages, and HTML in texts is escaped", async () => {
  const { api, add, client, saved } = await openDesktop();
  const id = await add("/contacts", {
    first_name: "Ada <b>",
    last_name: "O'Neil",
    phone: "4155550100",
    notes: "One\nTwo",
  });
  const tag = await add("/tags", { name: "VIP" });
  await client.call("PATCH", `/contacts/${id}/tags`, { add: [tag] });
  await add("/notes", { contact_id: id, body: "<script>alert(1)</script>" });
  await add("/tasks", { title: "Later", contact_id: id, due_at: "2027-05-02T10:00:00.000Z" });
  await add("/tasks", { title: "Sooner", contact_id: id, due_at: "2027-04-02T10:00:00.000Z" });

  const text = { to: "4155550100", contact_id: id };
  await client.call("POST", "/sms-messages", { ...text, body: "Coming <soon>" });
  await client.call("PATCH", "/me", { display_name: "Maya Okafor", timezone: "Asia/Tokyo" });
  const day8 = Temporal.ZonedDateTime.from("2027-06-08[Asia/Tokyo]").toInstant().toString();
  await add("/tasks", { title: "That day", contact_id: id, due_at: day8 });

  const name = `halvery-contact-ada-b-o-neil-${day}.pdf`;
  expect(await api.pdf.exportRecord("contact", id)).toBe(`/home/${name}`);
  const page = saved.get(name) ?? "";
  expect(page).toContain("· Maya Okafor");
  expect(page).toContain("<h1>Ada &lt;b&gt; O&#39;Neil</h1>");
  expect(page).toContain("+1 (415) 555-0100");
  expect(page).toContain("&lt;script&gt;");
  expect(page).not.toContain("<script>");
  expect(page).toContain('Notes<span class="count">1</span>');
  expect(page).toMatch(/Recent messages<.*→ [^<]* · No phone number.*Coming &lt;soon&gt;/s);
  expect(page.indexOf("Sooner")).toBeLessThan(page.indexOf("Later"));
  expect(page).toMatch(/That day<.*Jun 8, 2027/s);
});

test("several records are printed in their order, with a line for one that doesn't exist any more", async () => {
  const { api, add, saved } = await openDesktop();
  expect(await api.pdf.exportBulk("company", [])).toBeNull();
  const ids = [];
  for (const name of ["A", "B", "C", "D", "E", "F"]) ids.push(await add("/companies", { name }));
  await add("/deals", { title: "Roof", value_cents: 123450, company_id: ids[5] });
  await api.pdf.exportBulk("company", [...ids.slice(0, 2), "gone", ...ids.slice(2)]);
  const page = saved.get(`halvery-companies-${day}.pdf`) ?? "";
  expect(page.match(/<h1>.<\/h1>|This company could not be loaded/g)).toEqual([
    "<h1>A</h1>",
    "<h1>B</h1>",
    "This company could not be loaded",
    "<h1>C</h1>",
    "<h1>D</h1>",
    "<h1>E</h1>",
    "<h1>F</h1>",
  ]);
  expect(page).toContain("$1,234.50");
});
