/** The owner learns whom a workflow has left out. */
import { expect, test } from "vitest";
import { DAY_MS } from "../../domain/durations.ts";
import { testService } from "../testing.ts";
import { step, workflowsOf } from "./testing.ts";

async function shop() {
  const on = testService();
  const client = await on.signUp();
  const workflows = workflowsOf(client, on);
  const lead = async (first_name: string) => {
    const given = { first_name, last_name: "Long" };
    const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", given);
    await workflows.settle();
    return body.contact.id;
  };
  const tasks = () =>
    client.account.all<{ title: string; notes: string | null }>(
      "SELECT title, description AS notes FROM tasks ORDER BY title",
    );
  return { on, client, workflows, lead, tasks };
}

const WAIT = step("delay", { delay_seconds: 86_400 });
const CALL = step("create_task", { title: "Call {{first_name}}" });

test("after nine days with the lid closed, one task for each workflow names who was left out", async () => {
  const { on, client, workflows, lead, tasks } = await shop();
  const steps = [WAIT, CALL, WAIT, step("send_sms", { body: "Hi" })];
  await workflows.create({ name: "New leads", trigger_event: "contact.created", steps });
  await workflows.create({ name: "Only waits", trigger_event: "contact.created", steps: [WAIT] });
  const paused = await workflows.create({ trigger_event: "contact.created", steps });
  const gone = await lead("Gil");
  for (const name of ["Ada", "Ben", "Cleo", "Dan"]) await lead(name);
  await client.call("PATCH", `/workflows/${paused.id}`, { is_active: false });
  await client.call("DELETE", `/contacts/${gone}`);
  on.setTime(DAY_MS * 0.9);
  await lead("Eve");

  on.setTime(DAY_MS * 7.9);
  await workflows.settle();
  expect(tasks()).toEqual([
    { title: "Call Eve", notes: null },
    {
      title: "The workflow “New leads” has left people out",
      notes: expect.stringMatching(
        /:\n\nAda Long: Create task “Call Ada”, Send SMS\nBen Long: .*\nCleo Long: .*\nDan Long: .*$/,
      ),
    },
  ]);
});
