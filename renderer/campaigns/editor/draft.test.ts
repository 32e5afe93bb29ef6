import { expect, test } from "vitest";
import type { Campaign, MessageContent } from "../../../domain/api/campaigns/campaigns.ts";
import { MISSING_ADDRESS, newBlock } from "../../../domain/email-design/defaults.ts";
import type { StoredBlock } from "../../../domain/email-design/design.ts";
import { newCampaign } from "../pages/wizard/new-draft.ts";
import {
  bodyOf,
  draftOf,
  getMessage,
  withMessage,
  withMode,
  withStepMoved,
  withTest,
} from "./draft.ts";
import { unfinishedParts } from "./send/unfinished-parts.ts";
import type { CampaignSender } from "./sender.ts";

const stored = (fields: Partial<Campaign> = {}) =>
  draftOf({ name: "News", content: { subject: "Hi", blocks: [] }, ...fields } as Campaign);

test("a campaign without content can be opened, and hours that never open aren't saved", () => {
  const draft = stored({ content: undefined });
  expect(bodyOf(draft)).toEqual({
    name: "News",
    content: {},
    send_mode: "now",
    enrolment_mode: "once",
    steps: [],
    sending_window: null,
    ab_test_config: null,
  });
  const sending_window = { days: [1], start_hour: 9, end_hour: 9 };
  expect(bodyOf({ ...draft, sending_window })).not.toHaveProperty("sending_window");
});

test("the variants of a series replace only its first step, and return when the test is turned on again", () => {
  const series = withMode(stored(), "drip", "email");
  const [first] = series.steps;
  expect(first).toMatchObject({ delay_seconds: 0, content_json: { subject: "Hi", body: "" } });
  const tested = withTest(series, true);
  const [a, b] = tested.test.variants.map(({ id }) => id);
  const edited = withMessage(tested, { step: first?.id, variant: b }, "email", (old) => ({
    ...old,
    subject: "Ho",
  }));
  expect(edited.steps).toEqual(series.steps);
  const again = withTest(withTest(edited, false), true);
  expect(again).toEqual(edited);
  const read = stored(bodyOf(again));
  expect(getMessage(read, { step: first?.id, variant: a }, "email").subject).toBe("Hi");
  expect(getMessage(read, { step: first?.id, variant: b }, "email").subject).toBe("Ho");
});

test("placeholders of a template are listed until the user replaces them", () => {
  const card = {
    type: "listing_card",
    props: { price: "[Price]", address: "4 Quay [east]" },
  } as const;
  const footer = { type: "footer", props: { businessAddress: MISSING_ADDRESS } } as const;
  const draft = stored({ content: { subject: "[News] and [Price]", blocks: [card, footer] } });
  expect(unfinishedParts(draft, "email", null)).toEqual(["Still to be replaced: [News], [Price]."]);
  expect(unfinishedParts({ ...draft, send_mode: "drip" }, "email", null)).toEqual([]);
});

test("a moved step keeps its id", () => {
  const step = (id: string) => ({ id, delay_seconds: 60, content_json: {} });
  const draft = stored({ steps: [step("a"), step("b"), step("c")] });
  const ids = (of: typeof draft) => of.steps.map(({ id }) => id).join("");
  expect(ids(withStepMoved(draft, "c", -1))).toBe("acb");
  expect(ids(withStepMoved(draft, "a", 1))).toBe("bac");
});

test("what is left out of the email, and the program's own sample words, are listed", () => {
  const box = {
    ...newBlock("container"),
    children: { content: [newBlock("button"), newBlock("quote"), newBlock("video")] },
  };
  const linked = { type: "button", props: { url: "https://shop.example" } } as const;
  const draft = stored({ content: { blocks: [newBlock("image"), box, linked] as StoredBlock[] } });
  expect(unfinishedParts(draft, "email", null)).toEqual([
    "Still to be replaced: “They were exceptional to work with.”, “Happy customer”.",
    "Left out of the email: an image (no picture), “Click me” (no link), a video (no address).",
  ]);
  const links = [
    { platform: "twitter", url: "https://x.com/" },
    { platform: "instagram", url: "https://www.instagram.com/kowalski" },
  ];
  const social = { type: "social", props: { links } } as const;
  expect(unfinishedParts(stored({ content: { blocks: [social] } }), "email", null)).toEqual([
    "Left out of the email: social links (no address for twitter).",
  ]);
  // As a text campaign, it keeps its email, but doesn't send it.
  expect(unfinishedParts(draft, "sms", null)).toEqual([]);
  const blank = newCampaign({
    name: "June",
    isNewsletter: true,
    template: null,
    channel: "email",
    audience_filter: {},
  });
  expect(unfinishedParts(stored({ content: blank.content }), "email", null)).toEqual([
    "Still to be replaced: “Write your update here…”.",
  ]);
});

test("a subject that is still the campaign's name, and answers that Halvery doesn't read, are listed", () => {
  const sender = { from_email: "hello@shop.example", readAddresses: ["maya@shop.example"] };
  const linesFor = (content: MessageContent, fields: Partial<Campaign> = {}) =>
    unfinishedParts(
      stored({ name: "Fair, call again ", content, ...fields }),
      "email",
      sender as CampaignSender,
    );
  const unread = "Answers go to hello@shop.example, which Halvery doesn't read.";
  expect(linesFor({ subject: "Fair, call again" })).toEqual([
    "The subject is still the campaign's name: “Fair, call again”.",
    unread,
  ]);
  expect(linesFor({ subject: "See you at the fair" })).toEqual([unread]);
  expect(linesFor({ subject: "Fair", reply_to: "shop@elsewhere.example" })).toEqual([]);
  expect(linesFor({ subject: "Fair", from_email: "Maya@shop.example" })).toEqual([]);
  // In a series, each email has its own Reply-To.
  const steps = ["maya@shop.example", undefined].map((reply_to, n) => ({
    id: `${n}`,
    delay_seconds: 0,
    content_json: { subject: `Step ${n}`, reply_to },
  }));
  expect(linesFor({}, { send_mode: "drip", steps })).toEqual([
    "Answers to “Step 1” go to hello@shop.example, which Halvery doesn't read.",
  ]);
  // All recipients get one of the versions, so the message from which these began isn't sent.
  const variants = ["a", "b"].map((id) => ({
    id,
    name: id,
    content_json: JSON.stringify({ subject: `Fair ${id}`, reply_to: "maya@shop.example" }),
  }));
  const ab_test_config = { enabled: true, variants };
  expect(linesFor({ subject: "Fair, call again" }, { ab_test_config })).toEqual([]);
});
