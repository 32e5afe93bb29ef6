/**
 * Finds times at which automated texts may be sent: between 8 am and 9 pm at the recipient. In North America, the area
 * code gives the time zone. Some area codes are in two time zones; then it must be daytime in both.
 */

import { parsePhoneNumberFromString } from "libphonenumber-js/min";
import { nextOpenTime, type SendWindow } from "./due-times.ts";
import { DAY_MS } from "./durations.ts";
import { timeZonesOf } from "./zones.ts";

type Day = Pick<SendWindow, "start_hour" | "end_hour">;

export const DAYTIME: SendWindow = {
  days: [0, 1, 2, 3, 4, 5, 6],
  start_hour: 8,
  end_hour: 21,
};
/** For texts that have waited too long for `DAYTIME`. Hardly anybody sleeps in these hours either. */
const LONG_DAY: Day = { start_hour: 7, end_hour: 23 };

const AREA_CODES: Readonly<Record<string, string>> = {
  "America/New_York": `
    201 202 203 207 212 215 216 219 220 223 226 227 229 231 234 239 240 248 249 252 260 263 267 269 270 272 276 283 289
    301 302 304 305 313 315 317 321 324 326 329 330 332 336 339 343 347 351 352 354 363 364 365 367 380 382 386 401 404
    407 410 412 413 416 418 419 423 434 436 437 438 440 443 445 448 450 463 468 470 472 475 478 484 502 508 513 514 516
    517 518 519 540 548 551 561 567 570 571 574 579 581 582 585 586 603 606 607 609 610 613 614 616 617 624 631 640 645
    646 647 656 667 678 679 680 681 683 686 689 703 704 705 706 716 717 718 724 727 728 732 734 740 742 743 753 754 757
    762 765 770 771 772 774 781 786 802 803 804 807 810 812 813 814 819 821 826 828 835 838 839 843 845 848 850 854 856
    857 859 860 862 863 864 865 867 873 878 904 905 906 908 910 912 914 917 919 929 930 934 937 941 942 943 947 948 954
    959 973 978 980 984 989`,
  "America/Chicago": `
    205 210 214 217 218 219 224 225 228 235 251 254 256 262 270 274 281 308 309 312 314 316 318 319 320 325 327 331 334
    337 346 353 361 364 402 405 409 414 417 430 432 447 448 464 469 479 501 504 507 512 515 531 534 539 557 563 572 573
    580 601 605 608 612 615 618 620 629 630 636 641 651 659 660 662 682 701 708 712 713 715 726 730 731 737 763 769 773
    779 785 806 807 812 815 816 817 830 832 847 850 861 870 872 901 903 906 913 918 920 924 930 931 936 938 940 945 952
    956 972 975 979 985`,
  "America/Winnipeg": "204 431 584",
  "America/Regina": "306 474 639",
  "America/Denver": "208 303 307 308 385 406 435 505 575 605 701 719 720 748 801 915 970 983 986",
  "America/Edmonton": "368 403 587 780 825 867",
  "America/Phoenix": "480 520 602 623 928",
  "America/Los_Angeles": `
    206 208 209 213 253 279 310 323 341 350 357 360 369 408 415 424 425 442 458 503 509 510 530 541 559 562 564 619 626
    628 650 657 661 669 702 707 714 725 738 747 760 775 805 818 820 831 837 840 858 909 916 925 949 951 971 986`,
  "America/Vancouver": "236 250 257 604 672 778",
  "America/Anchorage": "907",
  "Pacific/Honolulu": "808",
  "America/Halifax": "428 506 782 902",
  "America/St_Johns": "709 879",
  "America/Puerto_Rico": "787 939",
};

/** Returns the time zones in which a number may be. Toll-free and unreadable numbers get the user's own. */
function zonesOfPhone(phone: string, ownZone: string): string[] {
  const area = /^\+1(\d{3})/.exec(phone)?.[1];
  if (area) {
    const zones = Object.keys(AREA_CODES).filter((zone) => AREA_CODES[zone]?.includes(area));
    return zones.length > 0 ? zones : [ownZone];
  }
  const countries = parsePhoneNumberFromString(phone)?.getPossibleCountries() ?? [];
  const zones = countries.flatMap(timeZonesOf);
  return zones.length > 0 ? zones : [ownZone];
}

/** Returns the first time from `from` on at which the recipient has daytime. */
export const daytimeFor = (phone: string, from: string, ownZone: string): string =>
  daytimeIn(zonesOfPhone(phone, ownZone), from);

/** Returns `from` itself if it is day then, so that callers can compare the two. */
function daytimeIn(zones: string[], from: string, day: Day = DAYTIME): string {
  let time = Temporal.Instant.from(from);
  // Morning in one zone may be night in the next one, so it tries again. If a country is so wide that no time fits all
  // its zones, the last one is used.
  for (let tries = 0; tries <= zones.length; tries++) {
    const next = zones.reduce((after, zone) => afterNight(after, zone, day), time);
    if (next.equals(time)) break;
    time = next;
  }
  return time.equals(Temporal.Instant.from(from))
    ? from
    : new Date(time.epochMilliseconds).toISOString();
}

/** Russia and Australia are so wide that it is hardly ever day everywhere. Most people there live in these zones. */
const MAIN_ZONES = ["Europe/Moscow", "Australia/Sydney"];

function mainZonesOf(zones: string[]): string[] {
  const main = zones.filter((zone) => MAIN_ZONES.includes(zone));
  return main.length > 0 ? main : zones;
}

/**
 * Like `daytimeFor`, but also within the sender's own hours. If these are never in the recipient's daytime, such as 9
 * to 11 in New York for Vancouver, they are applied in the recipient's time zone.
 */
export function openDaytimeFor(
  phone: string,
  from: string,
  ownZone: string,
  hours: SendWindow | null,
): string {
  const zones = zonesOfPhone(phone, ownZone);
  const mainZones = mainZonesOf(zones);
  const [there = ownZone] = mainZones;
  return (
    commonTime(zones, from, hours, ownZone) ??
    commonTime(mainZones, from, hours, ownZone) ??
    commonTime(zones, from, hours, there) ??
    commonTime(zones, from, hours && { ...hours, start_hour: 0, end_hour: 24 }, there) ??
    daytimeIn(zones, from)
  );
}

/**
 * Call this if a text has missed the time from `openDaytimeFor` by a day, or would be outdated by then. Two distant
 * places may have daytime together only in the evening, when the computer is often off. So this uses a longer day, and
 * only the main zone of a wide country.
 */
export function nextChanceFor(
  phone: string,
  from: string,
  ownZone: string,
  hours: SendWindow | null,
): string {
  const zones = mainZonesOf(zonesOfPhone(phone, ownZone));
  const wholeDays = { ...DAYTIME, days: hours?.days ?? DAYTIME.days };
  return (
    commonTime(zones, from, hours, ownZone, LONG_DAY) ??
    commonTime(zones, from, wholeDays, ownZone, LONG_DAY) ??
    openDaytimeFor(phone, from, ownZone, hours)
  );
}

/** Whether a phone number may be in a place whose clocks now show the sender's own time. */
export function mayBeNear(phone: string, now: string, ownZone: string): boolean {
  const clockIn = (zone: string) => Temporal.Instant.from(now).toZonedDateTimeISO(zone).offset;
  return zonesOfPhone(phone, ownZone).some((zone) => clockIn(zone) === clockIn(ownZone));
}

/** A longer search finds nothing new, because each week is like the last one. */
const MAX_SEARCH_MS = 8 * DAY_MS;

/** Returns the first time that is within the hours, and by day in all zones. */
function commonTime(
  zones: string[],
  from: string,
  hours: SendWindow | null,
  hoursZone: string,
  day?: Day,
): string | undefined {
  let time = from;
  while (Date.parse(time) - Date.parse(from) < MAX_SEARCH_MS) {
    const opens = nextOpenTime(hours, Date.parse(time), hoursZone);
    const open = opens === Date.parse(time) ? time : new Date(opens).toISOString();
    const next = daytimeIn(zones, open, day);
    if (next === time) return time;
    time = next;
  }
  return undefined;
}

function afterNight(
  time: Temporal.Instant,
  zone: string,
  { start_hour: hour, end_hour }: Day,
): Temporal.Instant {
  const there = time.toZonedDateTimeISO(zone);
  if (there.hour >= hour && there.hour < end_hour) return time;
  const date = there.toPlainDate().add({ days: there.hour < hour ? 0 : 1 });
  return date.toZonedDateTime({ timeZone: zone, plainTime: { hour } }).toInstant();
}
