/** Times as guests read them. */

/** "Thursday, May 21, 2026 at 1:00 PM, Toronto time" */
export function timeInWords(time: string, zone: string): string {
  const date = new Date(time);
  const day = date.toLocaleDateString("en", { dateStyle: "full", timeZone: zone });
  const clock = date.toLocaleTimeString("en", { timeStyle: "short", timeZone: zone });
  return `${day} at ${clock.replace(/\s/g, " ")}, ${zoneInWords(zone)}`;
}

function zoneInWords(zone: string): string {
  const city = zone.split("/").at(-1)?.replaceAll("_", " ") ?? "";
  return zone.includes("/") && !zone.startsWith("Etc/") ? `${city} time` : city;
}
