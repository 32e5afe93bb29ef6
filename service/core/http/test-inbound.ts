/**
 * Lets tests hand something in as a provider would. Only works with HALVERY_TEST=1:
 *
 *   POST /test/inbound {"kind": "text", "from": "+14165550111", "to": "+14165550100", "body": "Hello"}
 */

import { z } from "zod";
import type { Area } from "../area.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { readBody } from "./read.ts";

export type TestReceiver = (
  service: Service,
  request: Record<string, unknown>,
) => object | Promise<object>;

/** `kinds` has a receiver for each kind: "text", "email", … */
export function testInbound(kinds: Record<string, TestReceiver>): Area {
  return {
    publicRoutes(app, service) {
      if (service.env.HALVERY_TEST !== "1") return;
      app.post("/test/inbound", async (c) => {
        const request = await readBody(c, z.record(z.string(), z.unknown()));
        const takeIn = Object.hasOwn(kinds, String(request.kind)) && kinds[String(request.kind)];
        if (!takeIn) throw refuse("INVALID_BODY", `Kind is none of ${Object.keys(kinds)}.`);
        return c.json(await takeIn(service, request));
      });
    },
  };
}
