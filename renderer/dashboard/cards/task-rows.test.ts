import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import type { Task } from "../../../domain/api/tasks.ts";
import { TaskRows } from "./task-rows.tsx";

test("of thousands of overdue tasks the first are drawn and the others counted", () => {
  const tasks = Array.from({ length: 5000 }, (_, i) => ({ title: `Task ${i}` }) as Task);
  const rows = renderToStaticMarkup(createElement(TaskRows, { tasks, onToggle: async () => {} }));
  expect(rows.match(/<input/g)).toHaveLength(20);
  expect(rows).toContain("4,980 more");
});
