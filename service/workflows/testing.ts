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
