// Stores answers in the browser until the document is signed or declined, so that the signer can leave and come back.

const STORAGE_KEY = `signing ${location.pathname}`;

export function readAnswers() {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY)) || {};
  } catch {
    return {};
  }
}

export function storeAnswers(answers) {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(answers));
  } catch {}
}

export function deleteAnswers() {
  try {
    localStorage.removeItem(STORAGE_KEY);
  } catch {}
}
