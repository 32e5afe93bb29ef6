import { expect, test } from "vitest";
import { senderOptions } from "./senders.ts";

const address = (email_address: string, display_name: string | null = null) => ({
  email_address,
  display_name,
});

test("every address is offered once, and a chosen address that is no longer connected is marked", () => {
  const addresses = [
    address("Maya@shop.test", "Maya"),
    address("maya@Shop.test"),
    address("info@shop.test"),
    address(" "),
  ];
  expect(senderOptions("smtp:old@shop.test", { addresses, serviceAddress: null })).toEqual([
    { value: "auto", label: "Automatic — your own email if connected" },
    { value: "smtp:maya@shop.test", label: "Maya <Maya@shop.test>" },
    { value: "smtp:info@shop.test", label: "info@shop.test" },
    { value: "smtp:old@shop.test", label: "old@shop.test — not connected any more" },
  ]);
  const services = { addresses: [], resend: "hi@shop.test", serviceAddress: "bookings@crm.test" };
  expect(senderOptions("smtp:old@shop.test", services)).toEqual([
    {
      value: "auto",
      label: "Automatic — your own email if connected, otherwise Halvery’s address",
    },
    { value: "resend", label: "hi@shop.test (through Resend)" },
    { value: "halvery", label: "Halvery’s address (bookings@crm.test)" },
    {
      value: "smtp:old@shop.test",
      label: "old@shop.test — not connected any more, so Halvery’s address is used",
    },
  ]);
});
