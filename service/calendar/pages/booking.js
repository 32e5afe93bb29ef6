// Days, times and the button of the booking pages, in the visitor's own time zone. Guests come with phones that are a
// few years old, so it keeps to what these know.

const WEEKS = 5;
const form = document.querySelector("form[data-open-times]");
const narrow = matchMedia("(max-width: 767px)");
const find = (name) => document.querySelector(`[data-part="${name}"]`);
// Who comes to a place goes by its clock, whatever the phone says.
const placeZone = knownZone(find("zone")?.dataset.zone);
const zone = placeZone || Intl.DateTimeFormat().resolvedOptions().timeZone;
// The page speaks English, so its days do; whether one counts to 12 or to 24 is the visitor's own custom.
const language = /^en\b/i.test(navigator.language) ? undefined : "en";
const { hourCycle } = new Intl.DateTimeFormat(undefined, { hour: "numeric" }).resolvedOptions();
const inWords = (options) => (date) => date.toLocaleString(language, options);

const clock = inWords({ hour: "numeric", minute: "2-digit", hourCycle, timeZone: zone });
const dayOf = inWords({ weekday: "long", month: "long", day: "numeric", timeZone: zone });
const longDay = inWords({ weekday: "long", month: "long", day: "numeric" });
const weekday = inWords({ weekday: "short" });
const shortDay = inWords({ month: "short", day: "numeric" });
const month = inWords({ month: "long" });

// Bookings whose answers never came: they may have been made, so the next one says that it takes their place. After an hour
// the mail has told of them, and another one is a second one.
const LOST = `lost ${location.pathname}`;
const HOUR = 3_600_000;
let lost = keptLost();

if (window !== top) document.documentElement.dataset.framed = "";
for (const part of document.querySelectorAll("[data-part='zone']")) {
  const city = zone.replace(/^.*\//, "").replace(/_/g, " ");
  part.textContent = zone.includes("/") ? `${city} time` : city;
}
for (const part of document.querySelectorAll("time")) {
  const start = new Date(part.dateTime);
  part.textContent = `${dayOf(start)} at ${clock(start)}`;
}
if (form) showOpenTimes(JSON.parse(form.dataset.openTimes));

function showOpenTimes(minutes) {
  let days = byDay(minutes);
  let day = days.keys().next().value;
  let start;
  let firstWeek = weekOf(new Date());
  let isSending = false;
  // The same booking sent again is the same one, and any other is another.
  let sent = {};
  if (day) showWeekOf(day);
  draw();
  narrow.addEventListener("change", draw);
  find("earlier").onclick = () => turn(-WEEKS);
  find("later").onclick = () => turn(WEEKS);
  form.onsubmit = send;
  // Browsers keep the page as it was left.
  addEventListener("pageshow", (event) => event.persisted && comeBack());

  function turn(weeks) {
    firstWeek = addDays(firstWeek, weeks * 7);
    draw();
  }

  function showWeekOf(key) {
    while (new Date(`${key}T00:00`) >= addDays(firstWeek, WEEKS * 7)) {
      firstWeek = addDays(firstWeek, WEEKS * 7);
    }
  }

  function draw() {
    drawDays();
    drawTimes();
    const button = find("submit");
    const date = day && new Date(`${day}T00:00`);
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
    // Nothing else can be chosen or corrected while one is being sent.
    find("all").disabled = isSending;
  }

  function drawDays() {
    const last = addDays(firstWeek, WEEKS * 7 - 1);
    const ends = [month(firstWeek), month(last)];
    find("months").textContent = `${[...new Set(ends)].join(" – ")} ${last.getFullYear()}`;
    find("earlier").disabled = firstWeek <= new Date();
    find("later").disabled = ![...days.keys()].some((key) => key > keyOf(last));
    const shown = narrow.matches
      ? [...days.keys()].map((key) => new Date(`${key}T00:00`))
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
    find("day").textContent = day
      ? longDay(new Date(`${day}T00:00`))
      : "There are no open times at the moment.";
    const groups = groupBy(days.get(day) ?? [], (time) => partOfDay(onTheWall(time).getHours()));
    fill(
      find("times"),
      [...groups].map(([title, times]) => {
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
    const body = JSON.stringify(ordered());
    isSending = true;
    draw();
    try {
      const reply = await fetch(location.pathname, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body,
      });
      const told = await reply.json();
      if (reply.ok) {
        keepLost([]);
        return location.assign(told.url);
      }
      keepLost(lost.ids.filter((id) => id !== sent.id));
      say(told.message);
      if (told.open_times) offer(told.open_times);
    } catch {
      say("That didn't get through. Check your connection and press the button again.");
    }
    isSending = false;
    draw();
  }

  function ordered() {
    const { name, email, phone, ...given } = Object.fromEntries(new FormData(form));
    const answered = Object.entries(given).map(([name, answer]) => {
      return { question: name.slice(2), answer };
    });
    const wanted = {
      start_at: start.toISOString(),
      timezone: zone,
      ...(name !== undefined && { name, email, phone, answered }),
    };
    const content = JSON.stringify(wanted);
    if (content !== sent.content) sent = { content, id: newRequest() };
    const recent = Date.now() - lost.at < HOUR ? lost.ids : [];
    const instead_of = recent.filter((id) => id !== sent.id);
    // Until it is answered. The page may be loaded anew meanwhile.
    keepLost([...instead_of, sent.id]);
    return { ...wanted, request_id: sent.id, instead_of };
  }

  function offer(minutes) {
    days = byDay(minutes);
    start = undefined;
    if (!days.has(day)) day = days.keys().next().value;
    if (day) showWeekOf(day);
  }

  /** Whoever books once more, or has cancelled, sees what is open by now. */
  async function comeBack() {
    try {
      const page = await (await fetch(location.href)).text();
      const fresh = new DOMParser().parseFromString(page, "text/html");
      offer(JSON.parse(fresh.querySelector("form[data-open-times]").dataset.openTimes));
      sent = {};
    } catch {
      // What is taken since is refused.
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

function byDay(minutes) {
  const times = minutes.map((minute) => new Date(minute * 60_000));
  return groupBy(times, (time) => keyOf(onTheWall(time)));
}

/** A date whose day and hour are those that the clock in `zone` shows. */
function onTheWall(time) {
  if (!placeZone) return time;
  return new Date(time.toLocaleString("en-US", { timeZone: placeZone, hourCycle: "h23" }));
}

/** Old phones lack some, and fail with them. */
function knownZone(name) {
  try {
    return name && new Intl.DateTimeFormat("en", { timeZone: name }) && name;
  } catch {
    return undefined;
  }
}

function groupBy(list, nameOf) {
  const groups = new Map();
  for (const one of list) {
    const name = nameOf(one);
    groups.set(name, [...(groups.get(name) ?? []), one]);
  }
  return groups;
}

function partOfDay(hour) {
  return hour < 12 ? "Morning" : hour < 17 ? "Afternoon" : "Evening";
}

function keyOf(date) {
  const two = (number) => String(number).padStart(2, "0");
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

function addDays(date, count) {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + count);
}

function weekOf(date) {
  return addDays(date, -date.getDay());
}

function keptLost() {
  const none = { ids: [], at: 0 };
  try {
    return JSON.parse(sessionStorage.getItem(LOST)) || none;
  } catch {
    return none;
  }
}

function keepLost(ids) {
  lost = { ids: ids.slice(-20), at: Date.now() };
  try {
    sessionStorage.setItem(LOST, JSON.stringify(lost));
  } catch {
    // Within another site's page there may be no place to keep it.
  }
}

function newRequest() {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16)).join(
    "-",
  );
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

/** What was chosen keeps the focus, and stands in view where a strip scrolls. */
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
