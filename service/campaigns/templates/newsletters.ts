/** Issues of a newsletter to begin from. What stands in square brackets is for the user to replace. */
import type { MessageContent } from "../../../domain/api/campaigns/campaigns.ts";
import type { StoredBlock } from "../../../domain/letter/letter.ts";
import { CARD, heading, letter, section, template, words } from "./writing.ts";

const HI = "Hi {{contact.first_name|there}},";

const issue = (subject: string, preheader: string, ...blocks: StoredBlock[]): MessageContent => ({
  ...letter(subject, preheader, ...blocks, CARD),
  kind: "newsletter",
});

const listing = (status: string): StoredBlock => ({
  type: "listing_card",
  props: { status, price: "[Price]", address: "[Address]", buttonText: "View listing" },
});

const newsletter = (
  id: string,
  name: string,
  vertical: string,
  description: string,
  content: MessageContent,
) => template({ id, name, channel: "email", vertical, description, content });

/** Those for everybody first. */
export const NEWSLETTERS = [
  newsletter(
    "seasonal-tips",
    "Seasonal tips",
    "Any business",
    "Three useful tips for the season, and what is new with you.",
    issue(
      "Three tips for the season",
      "Small things that save trouble later",
      heading("Good to know this season"),
      words(HI, "Three things that our customers are glad to have done in time:"),
      section("1. [First tip]"),
      words("[Why it matters, and how to do it]"),
      section("2. [Second tip]"),
      words("[Why it matters, and how to do it]"),
      section("3. [Third tip]"),
      words("[Why it matters, and how to do it]"),
    ),
  ),
  newsletter(
    "personal-letter",
    "Personal letter",
    "Any business",
    "A plain letter, as you would write it to a friend.",
    issue(
      "A few lines from {{user.name}}",
      "What we have been up to",
      words(
        HI,
        "[What has happened since your last letter]",
        "[One thing that you are proud of, or have learned]",
        "How are things with you? I read every reply.",
        "{{user.name}}",
      ),
    ),
  ),
  newsletter(
    "market-update",
    "Monthly market update",
    "Real estate",
    "Three figures, what they mean, and a home or two.",
    issue(
      "Your market this month",
      "What homes near you sell for",
      heading("Your local market"),
      words(HI, "Here is how the market moved in the last weeks, in three numbers."),
      {
        type: "market_stats",
        props: {
          title: "This month",
          stats: [
            { label: "Average price", value: "[Price]", change: "" },
            { label: "Days on market", value: "[Days]", change: "" },
            { label: "New listings", value: "[Count]", change: "" },
          ],
          footnote: "[Where these numbers come from]",
        },
      },
      words("[What this means for somebody who wants to buy or sell now]"),
    ),
  ),
  newsletter(
    "new-listings",
    "New listings",
    "Real estate",
    "Two homes that have just come on the market.",
    issue(
      "New on the market",
      "Two homes you may like",
      heading("New this week"),
      words(HI, "These homes have just come on the market. Reply if you want to see one first."),
      listing("New listing"),
      listing("New listing"),
    ),
  ),
  newsletter(
    "just-sold",
    "Just sold",
    "Real estate",
    "A sale nearby, told as a story, with an offer to value the reader's home.",
    issue(
      "Just sold near you",
      "What it says about your own home",
      heading("Sold in your neighbourhood"),
      listing("Just sold"),
      words(
        "[How long it took, and what made the difference]",
        "Would you like to know what your home would bring today? Reply to this mail, and I'll tell you.",
      ),
    ),
  ),
];
