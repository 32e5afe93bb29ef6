// Which booking a request is: the same one sent again is the same booking, any other is another. Where an answer was lost,
// the booking may have been made, so the next one under the same name says that it takes its place.

const LOST = `lost ${location.pathname}`;
/** By then the mail has told of it, and another one is a second one. */
const HOUR = 3_600_000;
let lost = kept();
let sent = {};

/** What is wanted, as it is sent. */
export function requestFor(wanted) {
  const content = JSON.stringify(wanted);
  if (content !== sent.content) sent = { content, id: newId(), name: plain(wanted.name) };
  const { id, name } = sent;
  const recent = Date.now() - lost.at < HOUR ? lost.requests : [];
  const others = recent.filter((one) => one.id !== id);
  // Until it is answered. The page may be loaded anew meanwhile.
  keep([...others, { id, name }]);
  const instead_of = others.filter((one) => one.name === name).map((one) => one.id);
  return { ...wanted, request_id: id, instead_of };
}

export function noteAnswer(isBooked) {
  const isOver = ({ id, name }) => id === sent.id || (isBooked && name === sent.name);
  keep(lost.requests.filter((one) => !isOver(one)));
}

/** From now on even the same one is another. */
export function startAnew() {
  sent = {};
}

function kept() {
  const none = { requests: [], at: 0 };
  try {
    const stored = JSON.parse(sessionStorage.getItem(LOST));
    // Pages from before an update have written something else.
    return stored?.requests ? stored : none;
  } catch {
    return none;
  }
}

function keep(requests) {
  lost = { requests: requests.slice(-20), at: Date.now() };
  try {
    sessionStorage.setItem(LOST, JSON.stringify(lost));
  } catch {
    // Within another site's page there may be no place to keep it.
  }
}

/** Where a time is moved, nobody gives a name. */
function plain(name = "") {
  return name.trim().replace(/\s+/g, " ").toLowerCase();
}

function newId() {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return Array.from(bytes, (byte) => byte.toString(16)).join("-");
}
