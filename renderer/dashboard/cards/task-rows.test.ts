import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { MemoryRouter } from "react-router";
import { expect, test } from "vitest";
import type { Task } from "../../../domain/api/tasks.ts";
import { TaskRows } from "./task-rows.tsx";

test("shows the first of thousands of overdue tasks, and counts the rest", () => {
  const tasks = Array.from({ length: 5000 }, (_, i) => ({ title: `Task ${i}` }) as Task);
  const list = createElement(TaskRows, { tasks, onToggle: async () => {} });
  const rows = renderToStaticMarkup(createElement(MemoryRouter, null, list));
  expect(rows.match(/<input/g)).toHaveLength(20);
  expect(rows).toContain("4,980 more");
});
