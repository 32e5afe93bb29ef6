/** Creates workflows as the page does, and lets time pass for their runs. */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished } from "vitest";
import type {
  WorkflowDefinition,
  WorkflowRun,
  WorkflowStep,
  WorkflowSummary,
} from "../../domain/api/workflows.ts";
import { WORKFLOW_TEMPLATES } from "../../domain/workflows/templates.ts";
import { callShop } from "../phone/testing.ts";
import type { Client, TestService } from "../testing.ts";

export const step = (type: WorkflowStep["type"], config: WorkflowStep["config"] = {}) => ({
  type,
  config,
});

export function workflowsOf({ call }: Client, on: TestService) {
  const create = async (definition: Partial<WorkflowDefinition>) => {
    const whole = { name: "W", trigger_type: "entity_event", ...definition };
    const { status, body } = await call<{ workflow: WorkflowSummary; message: string }>(
      "POST",
      "/workflows",
      whole,
    );
    expect(body.message, JSON.stringify(whole)).toBeUndefined();
    expect(status).toBe(201);
    return body.workflow;
  };
  return {
    create,
    /** Creates a workflow from a template. `change` fills in what users would. */
    starter(id: string, change: (text: string) => string = (text) => text) {
      const template = WORKFLOW_TEMPLATES.find((template) => template.id === id);
      return create(JSON.parse(change(JSON.stringify(template?.definition))));
    },
    on: (trigger_event: string, ...steps: WorkflowStep[]) => create({ trigger_event, steps }),
    /** Newest first. */
    async runs(id: string) {
      return (await call<{ runs: WorkflowRun[] }>("GET", `/workflows/${id}/runs`)).body.runs;
    },
    async get(id: string) {
      return (await call<{ workflow: WorkflowSummary }>("GET", `/workflows/${id}`)).body.workflow;
    },
    /** Lets some seconds pass, one by one, because events and jobs follow from each other. */
    async settle(seconds = 6) {
      for (let second = 0; second < seconds; second++) {
        on.setTime(1_000);
        await on.service.tick();
      }
    },
  };
}

export async function receiver(
  answer: (body: string, headers: Record<string, string>) => number = () => 200,
  port = 0,
) {
  const posts: { body: string; headers: Record<string, unknown> }[] = [];
  const server = createServer(async (request, response) => {
    const body = (await request.toArray()).join("");
    posts.push({ body, headers: request.headers });
    response.statusCode = answer(body, request.headers as Record<string, string>);
    response.end("thanks");
  });
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return {
    posts,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/hook`,
    close: () => new Promise((resolve) => server.close(resolve)),
  };
}

/** A number that is in no certain time zone, so texts to it depend only on the shop's clock. */
export const ADA = "+18005550111";

export const MONDAY_TO_FRIDAY = { days: [1, 2, 3, 4, 5], start_hour: 9, end_hour: 17 };

/** A shop that sends texts. The time is Monday, March 1, 9 am. */
export async function textingShop() {
  const { client, service: on, twilio } = await callShop();
  const workflows = workflowsOf(client, on);
  const sent: string[] = [];
  return {
    on,
    client,
    workflows,
    twilio,
    /** Returns the texts of workflows with their times, the earliest first. */
    sentTexts: () =>
      twilio.texts
        .filter(({ direction }) => direction !== "inbound")
        .map(({ body, date_sent }) => {
          const time = new Date(date_sent).toISOString().slice(5, 16).replace("T", " ");
          return `${time} ${body.split("\n")[0]}`;
        })
        .toSorted(),
    /** Lets March pass until that day, and returns which texts were sent, each with its time. */
    async textsUntil(lastDay: number) {
      for (let day = 1; day <= lastDay; day++) {
        for (const hour of ["07:00", "08:00", "09:00", "10:00", "18:00", "18:30"]) {
          const time = `03-${String(day).padStart(2, "0")} ${hour}`;
          if (on.service.now() > new Date(`2027-${time}Z`)) continue;
          on.setTime(`2027-${time}Z`);
          await on.service.tick();
          await on.service.tick();
          const written = twilio.texts.filter(({ direction }) => direction !== "inbound");
          const fresh = written.slice(0, written.length - sent.length);
          sent.push(...fresh.map(({ body }) => `${time} ${body.split("\n")[0]}`).toSorted());
        }
      }
      return sent;
    },
  };
}
