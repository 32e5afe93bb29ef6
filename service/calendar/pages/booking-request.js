// Which booking a request is: the same one sent again is the same booking, any other is another. Where an answer was lost,
// the booking may have been made, so the next one says that it takes its place.

const LOST = `lost ${location.pathname}`;
/** By then the mail has told of it, and another one is a second one. */
const HOUR = 3_600_000;
let lost = kept();
let sent = {};

/** What is wanted, as it is sent. */
export function requestFor(wanted) {
  const content = JSON.stringify(wanted);
  if (content !== sent.content) sent = { content, id: newId() };
  const recent = Date.now() - lost.at < HOUR ? lost.ids : [];
  const instead_of = recent.filter((id) => id !== sent.id);
  // Until it is answered. The page may be loaded anew meanwhile.
  keep([...instead_of, sent.id]);
  return { ...wanted, request_id: sent.id, instead_of };
}

export function noteAnswer(isBooked) {
  keep(isBooked ? [] : lost.ids.filter((id) => id !== sent.id));
}

/** From now on even the same one is another. */
export function startAnew() {
  sent = {};
}

function kept() {
  const none = { ids: [], at: 0 };
  try {
    return JSON.parse(sessionStorage.getItem(LOST)) || none;
  } catch {
    return none;
  }
}

function keep(ids) {
  lost = { ids: ids.slice(-20), at: Date.now() };
  try {
    sessionStorage.setItem(LOST, JSON.stringify(lost));
  } catch {
    // Within another site's page there may be no place to keep it.
  }
}

function newId() {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return Array.from(bytes, (byte) => byte.toString(16)).join("-");
}
