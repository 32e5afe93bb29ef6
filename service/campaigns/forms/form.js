// Sends the form without leaving the page, because it may be shown within another site. Without this script, the
// browser sends it as usual. Phones of visitors may be some years old, so use only what older browsers support.

const main = document.querySelector("main.form");
const form = main.querySelector("form");
const find = (name) => main.querySelector(`[data-part="${name}"]`);

if (window !== top) document.documentElement.dataset.framed = "";
if (form) {
  const button = form.querySelector("button.main");
  const label = button.textContent;
  const rest = () => {
    button.disabled = false;
    button.textContent = label;
  };
  // When a visitor comes back, browsers show the page as it was left, with its button disabled.
  addEventListener("pageshow", rest);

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
      const told = await reply.json();
      if (told.redirect) {
        top.location.href = told.redirect;
        return;
      }
      if (told.thanks) {
        const height = main.offsetHeight;
        main.innerHTML = told.thanks;
        main.style.minHeight = `${height}px`;
        main.firstElementChild.focus();
        return;
      }
      if (told.opened) form.elements.page_opened.value = told.opened;
      const faults = told.faults || {};
      // A field was added since the page was opened. A normal submit loads the new form and keeps the answers.
      if (Object.keys(faults).some((name) => !form.elements.namedItem(name))) return form.submit();
      showFaults(faults);
      if (!told.faults) complain(told.message);
    } catch {
      complain("This could not be sent. Check your connection and try again.");
    }
    rest();
  };

  form.oninput = ({ target }) => {
    if (target.name) showFault(target.name, "");
  };
}

function showFaults(faults) {
  for (const place of main.querySelectorAll("[data-fault]")) {
    showFault(place.dataset.fault, faults[place.dataset.fault] || "");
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
  for (const place of main.querySelectorAll("[data-fault]")) {
    if (place.dataset.fault !== name) continue;
    place.textContent = text;
    place.hidden = !text;
  }
}

function complain(text) {
  const problem = find("problem");
  problem.textContent = text;
  problem.hidden = false;
}
