import { expect, test } from "vitest";
import { senderOptions } from "./senders.ts";

const address = (email_address: string, display_name: string | null = null) => ({
  email_address,
  display_name,
});

test("every address is offered once, and a chosen one that is gone says so", () => {
  const addresses = [
    address("Maya@shop.test", "Maya"),
    address("maya@Shop.test"),
    address("info@shop.test"),
    address(" "),
  ];
  expect(senderOptions("smtp:old@shop.test", { addresses, own: null }).slice(1)).toEqual([
    { value: "smtp:maya@shop.test", label: "Maya <Maya@shop.test>" },
    { value: "smtp:info@shop.test", label: "info@shop.test" },
    { value: "halvery", label: "Halvery’s address (no mail server yet)" },
    {
      value: "smtp:old@shop.test",
      label: "old@shop.test — not connected any more, so Halvery’s address is used",
    },
  ]);
  const services = { addresses: [], resend: "hi@shop.test", own: "bookings@crm.test" };
  expect(senderOptions("auto", services).slice(1)).toEqual([
    { value: "resend", label: "hi@shop.test (through Resend)" },
    { value: "halvery", label: "Halvery’s address (bookings@crm.test)" },
  ]);
});
