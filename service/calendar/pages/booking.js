// Days, times and the button of the booking pages. Uses only what browsers of some years ago know, because guests come
// with old phones.

import {
  addDays,
  byDay,
  byPartOfDay,
  clock,
  dateOf,
  dayOf,
  keyOf,
  longDay,
  monthsOf,
  shortDay,
  weekday,
  weekOf,
  zone,
  zoneInWords,
} from "./booking-clock.js";
import { noteAnswer, requestFor, startAnew } from "./booking-request.js";

const WEEKS = 5;
const form = document.querySelector("form[data-open-times]");
const narrow = matchMedia("(max-width: 767px)");
const find = (name) => document.querySelector(`[data-part="${name}"]`);
if (window !== top) document.documentElement.dataset.framed = "";
for (const part of document.querySelectorAll("[data-part='zone']")) {
  part.textContent = zoneInWords();
}
// Whole days are the same everywhere.
for (const part of document.querySelectorAll("time[datetime*='T']")) {
  const times = [part.dateTime, part.dataset.end].filter(Boolean).map((time) => new Date(time));
  part.textContent = times.map((time) => `${dayOf(time)} at ${clock(time)}`).join(" to ");
}
if (form) showOpenTimes(JSON.parse(form.dataset.openTimes));

function showOpenTimes(minutes) {
  let days = byDay(minutes);
  let day = days.keys().next().value;
  let start;
  let firstWeek = weekOf(new Date());
  let isSending = false;
  if (day) showWeekOf(day);
  draw();
  narrow.addEventListener("change", draw);
  find("earlier").onclick = () => turn(-WEEKS);
  find("later").onclick = () => turn(WEEKS);
  form.onsubmit = send;
  // "Back" may show the page as it was left.
  addEventListener("pageshow", (event) => event.persisted && comeBack());

  function turn(weeks) {
    firstWeek = addDays(firstWeek, weeks * 7);
    draw();
  }

  function showWeekOf(key) {
    while (dateOf(key) >= addDays(firstWeek, WEEKS * 7)) {
      firstWeek = addDays(firstWeek, WEEKS * 7);
    }
  }

  function draw() {
    drawDays();
    drawTimes();
    const button = find("submit");
    const date = day && dateOf(day);
    const { verb, doing } = button.dataset;
    button.textContent = isSending
      ? doing
      : start
        ? `${verb} ${dayOf(start)} at ${clock(start)}`
        : date
          ? `Pick a time on ${longDay(date)}`
          : "No open times";
    button.classList.toggle("busy", isSending);
    button.disabled = !start;
    // Nothing can be changed while the request is sent.
    find("all").disabled = isSending;
  }

  function drawDays() {
    const last = addDays(firstWeek, WEEKS * 7 - 1);
    find("months").textContent = monthsOf(firstWeek, last);
    find("earlier").disabled = firstWeek <= new Date();
    find("later").disabled = ![...days.keys()].some((key) => key > keyOf(last));
    const shown = narrow.matches
      ? [...days.keys()].map((key) => dateOf(key))
      : Array.from({ length: WEEKS * 7 }, (_, i) => addDays(firstWeek, i));
    fill(
      find("days"),
      shown.map((date, i) => {
        const key = keyOf(date);
        const before = shown[i - 1] || (narrow.matches ? new Date() : date);
        const isOfNewMonth = date.getMonth() !== before.getMonth();
        const name = isOfNewMonth ? shortDay(date) : date.getDate();
        if (!days.has(key)) return element("span", { textContent: name });
        const button = choice("day", longDay(date), key === day, () => {
          day = key;
          start = undefined;
          draw();
        });
        button.append(element("small", { textContent: weekday(date) }), String(name));
        return button;
      }),
    );
  }

  function drawTimes() {
    find("day").classList.toggle("chosen", Boolean(day));
    find("ask").hidden = Boolean(day);
    find("day").textContent = day ? longDay(dateOf(day)) : "There are no open times at the moment.";
    fill(
      find("times"),
      Array.from(byPartOfDay(days.get(day) ?? []), ([title, times]) => {
        const group = element("div", { className: "part-of-day" });
        group.append(element("h3", { textContent: title }));
        for (const time of times) {
          const button = choice("time", clock(time), time.getTime() === start?.getTime(), () => {
            start = time;
            draw();
          });
          button.textContent = clock(time);
          group.append(button);
        }
        return group;
      }),
    );
  }

  async function send(event) {
    event.preventDefault();
    say("");
    const body = JSON.stringify(requestFor(wanted()));
    isSending = true;
    draw();
    try {
      const reply = await fetch(location.pathname, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body,
      });
      const told = await reply.json();
      noteAnswer(reply.ok);
      if (reply.ok) return location.assign(told.url);
      say(told.message);
      if (told.open_times) offer(told.open_times);
    } catch {
      say("That didn't get through. Check your connection and press the button again.");
    }
    isSending = false;
    draw();
  }

  function wanted() {
    const { name, email, phone, ...given } = Object.fromEntries(new FormData(form));
    const answered = Object.entries(given).map(([name, answer]) => {
      return { question: name.slice(2), answer };
    });
    return {
      start_at: start.toISOString(),
      timezone: zone,
      ...(name !== undefined && { name, email, phone, answered }),
    };
  }

  function offer(minutes) {
    days = byDay(minutes);
    start = undefined;
    if (!days.has(day)) day = days.keys().next().value;
    if (day) showWeekOf(day);
  }

  /** Shows what is open by now, because the guest may book again, or have cancelled. */
  async function comeBack() {
    try {
      const page = await (await fetch(location.href)).text();
      const fresh = new DOMParser().parseFromString(page, "text/html");
      offer(JSON.parse(fresh.querySelector("form[data-open-times]").dataset.openTimes));
      startAnew();
    } catch {
      // The service refuses a time that was taken since.
    }
    isSending = false;
    draw();
  }
}

function say(text) {
  const note = find("problem");
  note.textContent = text;
  note.hidden = !text;
  if (text) note.scrollIntoView({ block: "nearest" });
}

function choice(className, label, isChosen, onclick) {
  const button = element("button", {
    className,
    type: "button",
    onclick,
  });
  button.setAttribute("aria-label", label);
  button.setAttribute("aria-pressed", isChosen);
  return button;
}

function element(name, properties) {
  return Object.assign(document.createElement(name), properties);
}

/** Keeps the focus, and scrolls the chosen button into view. */
function fill(place, content) {
  const labelOf = (button) => button.getAttribute("aria-label");
  const focused = place.contains(document.activeElement) && labelOf(document.activeElement);
  place.replaceChildren(...content);
  const buttons = [...place.querySelectorAll("button")];
  buttons.find((button) => labelOf(button) === focused)?.focus();
  const chosen = place.querySelector("[aria-pressed=true]");
  const strip = narrow.matches && place;
  if (strip && chosen) strip.scrollLeft = chosen.offsetLeft - (strip.clientWidth - 60) / 2;
}
