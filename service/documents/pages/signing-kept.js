// What a signer has written stays on their device until they have signed or declined: they may look something up, or come by
// the mail's link again.

const KEPT = `signing ${location.pathname}`;

export function kept() {
  try {
    return JSON.parse(localStorage.getItem(KEPT)) || {};
  } catch {
    return {};
  }
}

export function keep(answers) {
  try {
    localStorage.setItem(KEPT, JSON.stringify(answers));
  } catch {}
}

export function forget() {
  try {
    localStorage.removeItem(KEPT);
  } catch {}
}
