/** Sections that the printed pages of contacts, companies and deals share. */
import type { ActivityEntry, RecordField } from "../../../domain/api/tags.ts";
import type { Note } from "../../../domain/api/tasks.ts";
import {
  activityLabel,
  formatPdfDate,
  formatPdfDateTime,
  type Html,
  html,
  NONE,
} from "./format.ts";

export function article(header: Html, sections: (Html | null)[]): Html {
  return html`<article>${header}${sections.filter((section) => section !== null)}</article>`;
}

export function section(title: string, content: Html | Html[], count?: number): Html | null {
  if (Array.isArray(content) && content.length === 0) return null;
  const countLabel = count === undefined ? null : html`<span class="count">${count}</span>`;
  return html`<section><h2>${title}${countLabel}</h2>${content}</section>`;
}

export function details(pairs: Record<string, string | Html | null | undefined>): Html {
  const cells = Object.entries(pairs).map(
    ([label, value]) => html`<div class="pair"><dt>${label}</dt><dd>${value || NONE}</dd></div>`,
  );
  return html`<dl>${cells}</dl>`;
}

export function customFieldsPdfSection(fields: RecordField[] = []): Html | null {
  const filled = fields.filter(({ value }) => value !== null && value !== "");
  if (filled.length === 0) return null;
  const pairs = filled.map(
    ({ name, type, value }) =>
      html`<div class="pair"><dt>${name}</dt><dd>${type === "date" ? formatPdfDate(value) : value}</dd></div>`,
  );
  return section("Custom fields", html`<dl>${pairs}</dl>`);
}

export function longText(title: string, text: string | null | undefined): Html | null {
  return text ? section(title, html`<p class="text">${text}</p>`) : null;
}

export function notesSection(notes: Note[]): Html | null {
  const boxes = notes.map(
    ({ created_at, body }) =>
      html`<div class="box"><p class="meta">${formatPdfDateTime(created_at)}</p><p class="text">${body}</p></div>`,
  );
  return section("Notes", boxes, notes.length);
}

export function activitySection(entries: ActivityEntry[]): Html | null {
  const lines = entries.map(
    ({ action, occurred_at, created_at }) =>
      html`<div class="event"><time>${formatPdfDateTime(occurred_at || created_at)}</time><span>${activityLabel(action)}</span></div>`,
  );
  return section("Activity", lines);
}
