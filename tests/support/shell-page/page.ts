/** What the page's own scripts found in the storage when they began. */
document.title = `ready ${localStorage.length}`;
