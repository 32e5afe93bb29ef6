import { expect, test } from "vitest";
import { updateDesigns } from "./migrate-designs.ts";
import { campaignAccount, email } from "./testing.ts";

const footer = (tagline: string) => ({ type: "footer", props: { tagline } });

test("emails begun in 2026 keep typed lines, and say why past customers get them", async () => {
  const shop = await campaignAccount();
  const begun = (html: string, tagline: string) => {
    const { subject, blocks } = email("June", html);
    const box = { type: "container", props: {}, children: { content: [footer(tagline)] } };
    return { subject, blocks: [...blocks, box] };
  };
  const former = begun(
    "<p>Hi {{first_name}},</p><p>We're open\nagain & happy</p>",
    "You're receiving this because you signed up for updates.",
  );
  const id = await shop.campaign({
    content: former,
    steps: [{ id: "a", delay_seconds: 0, content_json: former }],
    ab_test_config: {
      enabled: true,
      variants: [
        { id: "a", name: "A", content_json: JSON.stringify(former) },
        { id: "b", name: "B" },
      ],
    },
  });
  const designed = await shop.campaign({ content: email("July", '<p class="a">A\nb</p>') });
  shop.account.write(updateDesigns);

  const present = begun(
    "Hi {{first_name}},\n\nWe're open\nagain & happy",
    "You're receiving this because we've worked together or you asked to stay in touch.",
  );
  const { content, steps, ab_test_config } = await shop.read(id);
  expect([content, steps?.[0]?.content_json]).toEqual([present, present]);
  expect(ab_test_config?.variants[0]?.content_json).toBe(JSON.stringify(present));
  expect((await shop.read(designed)).content).toEqual(email("July", '<p class="a">A\nb</p>'));
});
