// Days and times of the booking pages.

// Guests who come to a place need its time zone, not that of their phone.
const placeZone = knownZone(document.querySelector('[data-part="zone"]')?.dataset.zone);
export const zone = placeZone || Intl.DateTimeFormat().resolvedOptions().timeZone;
// The page is in English, so its days are, too. Whether hours count to 12 or 24 follows the visitor's settings.
const language = /^en\b/i.test(navigator.language) ? undefined : "en";
const { hourCycle } = new Intl.DateTimeFormat(undefined, { hour: "numeric" }).resolvedOptions();
const inWords = (options) => (date) => date.toLocaleString(language, options);

export const clock = inWords({ hour: "numeric", minute: "2-digit", hourCycle, timeZone: zone });
export const dayOf = inWords({ weekday: "long", month: "long", day: "numeric", timeZone: zone });
export const longDay = inWords({ weekday: "long", month: "long", day: "numeric" });
export const weekday = inWords({ weekday: "short" });
export const shortDay = inWords({ month: "short", day: "numeric" });
const month = inWords({ month: "long" });

/** Returns "Pacific Time" in the US and Canada, and "Berlin time" elsewhere, like the emails. */
export function zoneInWords() {
  try {
    const zones = ["und-US", "und-CA"].flatMap((name) => new Intl.Locale(name).getTimeZones());
    const format = new Intl.DateTimeFormat("en", { timeZone: zone, timeZoneName: "longGeneric" });
    const name = format.formatToParts(new Date()).find(({ type }) => type === "timeZoneName");
    if (zones.includes(format.resolvedOptions().timeZone)) return name.value;
  } catch {
    // Old browsers don't know these names.
  }
  const city = zone.replace(/^.*\//, "").replace(/_/g, " ");
  return zone.includes("/") ? `${city} time` : city;
}

/** "December 2026 – January 2027". What both have in common is said once. */
export function monthsOf(first, last) {
  const [begins, ends] = [first, last].map((date) => `${month(date)} ${date.getFullYear()}`);
  if (begins === ends) return ends;
  return `${first.getFullYear() === last.getFullYear() ? month(first) : begins} – ${ends}`;
}

/** The keys are days, such as "2027-03-15". */
export function byDay(minutes) {
  const times = minutes.map((minute) => new Date(minute * 60_000));
  return groupBy(times, (time) => keyOf(onTheWall(time)));
}

export function byPartOfDay(times) {
  return groupBy(times, (time) => {
    const hour = onTheWall(time).getHours();
    return hour < 12 ? "Morning" : hour < 17 ? "Afternoon" : "Evening";
  });
}

export function dateOf(key) {
  return new Date(`${key}T00:00`);
}

export function keyOf(date) {
  const two = (number) => String(number).padStart(2, "0");
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

export function addDays(date, count) {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + count);
}

export function weekOf(date) {
  return addDays(date, -date.getDay());
}

/** Returns a date whose local day and hour are those in the place's time zone. */
function onTheWall(time) {
  if (!placeZone) return time;
  return new Date(time.toLocaleString("en-US", { timeZone: placeZone, hourCycle: "h23" }));
}

/** Old phones lack some time zones, and throw an error for them. */
function knownZone(name) {
  try {
    return name && new Intl.DateTimeFormat("en", { timeZone: name }) && name;
  } catch {
    return undefined;
  }
}

function groupBy(list, nameOf) {
  const groups = new Map();
  for (const item of list) {
    const name = nameOf(item);
    groups.set(name, [...(groups.get(name) ?? []), item]);
  }
  return groups;
}
