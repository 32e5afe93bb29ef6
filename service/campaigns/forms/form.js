// Sends the form without leaving the page, because it may be shown within another site. Without this script, the
// browser sends it as usual. Phones of visitors may be some years old, so use only what older browsers support.

const main = document.querySelector("main.form");
const form = main.querySelector("form");
const find = (name) => main.querySelector(`[data-part="${name}"]`);

if (window !== top) document.documentElement.dataset.framed = "";
if (form) {
  const button = form.querySelector("button.main");
  const label = button.textContent;
  const enableButton = () => {
    button.disabled = false;
    button.textContent = label;
  };
  // When a visitor comes back, browsers show the page as it was left, with its button disabled.
  addEventListener("pageshow", enableButton);

  form.onsubmit = async (event) => {
    event.preventDefault();
    button.disabled = true;
    button.textContent = "Sending…";
    find("problem").hidden = true;
    try {
      const reply = await fetch(location.href, {
        method: "POST",
        headers: { accept: "application/json" },
        body: new URLSearchParams(new FormData(form)),
      });
      const result = await reply.json();
      if (result.redirect) {
        top.location.href = result.redirect;
        return;
      }
      if (result.thanks) {
        const height = main.offsetHeight;
        main.innerHTML = result.thanks;
        main.style.minHeight = `${height}px`;
        main.firstElementChild.focus();
        return;
      }
      if (result.opened) form.elements.page_opened.value = result.opened;
      const faults = result.faults || {};
      // A field was added since the page was opened. A normal submit loads the new form and keeps the answers.
      if (Object.keys(faults).some((name) => !form.elements.namedItem(name))) return form.submit();
      showFaults(faults);
      if (!result.faults) showProblem(result.message);
    } catch {
      showProblem("This could not be sent. Check your connection and try again.");
    }
    enableButton();
  };

  form.oninput = ({ target }) => {
    if (target.name) showFault(target.name, "");
  };
}

function showFaults(faults) {
  for (const faultLine of main.querySelectorAll("[data-fault]")) {
    showFault(faultLine.dataset.fault, faults[faultLine.dataset.fault] || "");
  }
  const first = main.querySelector("[aria-invalid]");
  if (first) first.focus();
}

function showFault(name, text) {
  for (const field of form.elements) {
    if (field.name !== name) continue;
    if (text) field.setAttribute("aria-invalid", "true");
    else field.removeAttribute("aria-invalid");
  }
  for (const faultLine of main.querySelectorAll("[data-fault]")) {
    if (faultLine.dataset.fault !== name) continue;
    faultLine.textContent = text;
    faultLine.hidden = !text;
  }
}

function showProblem(text) {
  const problem = find("problem");
  problem.textContent = text;
  problem.hidden = false;
}
