// Gives each booking request an id, so that the same one sent again books only once. If a reply was lost, the booking
// may have been made, so the next request with the same name replaces it.

const LOST = `lost ${location.pathname}`;
/** After an hour the guest has got the email, so another booking is meant as a second one. */
const HOUR = 3_600_000;
let lost = kept();
let sent = {};

/** Returns the request as it is sent. */
export function requestFor(wanted) {
  const content = JSON.stringify(wanted);
  if (content !== sent.content) sent = { content, id: newId(), name: plain(wanted.name) };
  const { id, name } = sent;
  const recent = Date.now() - lost.at < HOUR ? lost.requests : [];
  const others = recent.filter((request) => request.id !== id);
  // Stored until the reply comes, because the page may be reloaded.
  keep([...others, { id, name }]);
  const instead_of = others.filter((request) => request.name === name).map((request) => request.id);
  return { ...wanted, request_id: id, instead_of };
}

export function noteAnswer(isBooked) {
  const isOver = ({ id, name }) => id === sent.id || (isBooked && name === sent.name);
  keep(lost.requests.filter((request) => !isOver(request)));
}

/** From now on, even the same request is a new booking. */
export function startAnew() {
  sent = {};
}

function kept() {
  const none = { requests: [], at: 0 };
  try {
    const stored = JSON.parse(sessionStorage.getItem(LOST));
    // Pages from before an update stored another format.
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
    // Browsers may refuse to store anything for a page within another website.
  }
}

/** A request that moves a booking has no name. */
function plain(name = "") {
  return name.trim().replace(/\s+/g, " ").toLowerCase();
}

function newId() {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return Array.from(bytes, (byte) => byte.toString(16)).join("-");
}
