// Runs before anything is drawn, so that a dark window doesn't start with a bright flash.
document.documentElement.dataset.theme = localStorage.getItem("hv.theme") ?? "light";
