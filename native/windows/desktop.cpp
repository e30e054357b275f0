/**
 * What the application asks of the Windows desktop. It prints the paths that the user chose as UTF-8, one a line, and
 * nothing when they cancelled.
 *
 *   open-folder TITLE FOLDER
 *   open-files TITLE FOLDER one|many [NAME PATTERNS]...
 *   save-file TITLE FOLDER NAME [NAME PATTERNS]...
 *   message info|error TITLE TEXT
 *   notify TITLE TEXT
 *   adopt-window PROCESS COMMAND
 *   name-shortcut FILE
 */
#include <windows.h>

#include <initguid.h>
#include <propkey.h>
#include <propvarutil.h>
#include <shellapi.h>
#include <shlobj.h>

#include <cstdio>
#include <string>
#include <vector>

namespace {

using Words = std::vector<const wchar_t*>;

/** The task bar keeps together what has the same id. */
constexpr const wchar_t *applicationId = L"com.orvane.tavio", *applicationName = L"Orvane Tavio";

void check(HRESULT result) {
  if (FAILED(result)) throw result;
}

void print(const wchar_t* line) {
  std::string text(WideCharToMultiByte(CP_UTF8, 0, line, -1, nullptr, 0, nullptr, nullptr), '\n');
  WideCharToMultiByte(CP_UTF8, 0, line, -1, text.data(), text.size(), nullptr, nullptr);
  text.back() = '\n';
  fwrite(text.data(), 1, text.size(), stdout);
}

/**
 * Unseen, and what dialogs belong to: Windows would open those of a program without a window behind all others, and
 * without the keyboard. It stands at the window's corner, where they then open.
 */
HWND dialogOwner() {
  const HWND front = GetForegroundWindow();
  RECT place{};
  GetWindowRect(front, &place);
  const HWND owner = CreateWindowExW(WS_EX_TOPMOST | WS_EX_TOOLWINDOW, L"Static", nullptr, WS_POPUP | WS_VISIBLE,
                                     place.left, place.top, 0, 0, nullptr, nullptr, nullptr, nullptr);
  // Only who shares the keyboard with the window in front may take its place.
  const DWORD own = GetCurrentThreadId(), other = GetWindowThreadProcessId(front, nullptr);
  AttachThreadInput(own, other, TRUE);
  SetForegroundWindow(owner);
  AttachThreadInput(own, other, FALSE);
  return owner;
}

/** The filters stand at the end of the words: each one's name, and its patterns. */
template <typename Dialog>
bool show(Dialog& dialog, const Words& words, size_t firstFilter, FILEOPENDIALOGOPTIONS more) {
  FILEOPENDIALOGOPTIONS options;
  check(dialog.GetOptions(&options));
  check(dialog.SetOptions(options | more | FOS_FORCEFILESYSTEM));
  check(dialog.SetTitle(words[0]));
  IShellItem* folder;
  // One that is gone since leaves the choice to the system.
  if (SUCCEEDED(SHCreateItemFromParsingName(words[1], nullptr, IID_PPV_ARGS(&folder)))) dialog.SetFolder(folder);
  std::vector<COMDLG_FILTERSPEC> filters;
  for (size_t i = firstFilter; i + 1 < words.size(); i += 2) filters.push_back({words[i], words[i + 1]});
  if (!filters.empty()) check(dialog.SetFileTypes(filters.size(), filters.data()));
  const HRESULT shown = dialog.Show(dialogOwner());
  if (shown == HRESULT_FROM_WIN32(ERROR_CANCELLED)) return false;
  check(shown);
  return true;
}

void printPath(IShellItem& item) {
  wchar_t* path;
  check(item.GetDisplayName(SIGDN_FILESYSPATH, &path));
  print(path);
}

void openPaths(const Words& words, size_t firstFilter, FILEOPENDIALOGOPTIONS more) {
  IFileOpenDialog* dialog;
  check(CoCreateInstance(CLSID_FileOpenDialog, nullptr, CLSCTX_INPROC_SERVER, IID_PPV_ARGS(&dialog)));
  if (!show(*dialog, words, firstFilter, more)) return;
  IShellItemArray* chosen;
  check(dialog->GetResults(&chosen));
  DWORD count;
  check(chosen->GetCount(&count));
  for (DWORD i = 0; i < count; i++) {
    IShellItem* item;
    check(chosen->GetItemAt(i, &item));
    printPath(*item);
  }
}

void openFolder(const Words& words) { openPaths(words, words.size(), FOS_PICKFOLDERS); }

void openFiles(const Words& words) {
  openPaths(words, 3, std::wstring(words[2]) == L"many" ? FOS_ALLOWMULTISELECT : 0);
}

void saveFile(const Words& words) {
  IFileSaveDialog* dialog;
  check(CoCreateInstance(CLSID_FileSaveDialog, nullptr, CLSCTX_INPROC_SERVER, IID_PPV_ARGS(&dialog)));
  check(dialog->SetFileName(words[2]));
  // Added to a name without one, by the chosen filter.
  if (const wchar_t* point = wcsrchr(words[2], L'.')) check(dialog->SetDefaultExtension(point + 1));
  if (!show(*dialog, words, 3, FOS_OVERWRITEPROMPT)) return;
  IShellItem* chosen;
  check(dialog->GetResult(&chosen));
  printPath(*chosen);
}

void message(const Words& words) {
  const UINT icon = std::wstring(words[0]) == L"error" ? MB_ICONERROR : MB_ICONINFORMATION;
  MessageBoxW(dialogOwner(), words[2], words[1], MB_OK | icon);
}

/** The system names this program's description as the sender, and drops the notification when its icon goes. */
void notify(const Words& words) {
  constexpr UINT told = WM_APP;
  constexpr UINT_PTR longest = 30'000;
  NOTIFYICONDATAW icon{};
  icon.cbSize = sizeof icon;
  icon.hWnd = CreateWindowExW(0, L"Static", nullptr, 0, 0, 0, 0, 0, HWND_MESSAGE, nullptr, nullptr, nullptr);
  icon.uFlags = NIF_ICON | NIF_INFO | NIF_MESSAGE;
  icon.uCallbackMessage = told;
  icon.hIcon = LoadIconW(GetModuleHandleW(nullptr), MAKEINTRESOURCEW(1));
  icon.dwInfoFlags = NIIF_USER;
  wcsncpy(icon.szInfoTitle, words[0], std::size(icon.szInfoTitle) - 1);
  wcsncpy(icon.szInfo, words[1], std::size(icon.szInfo) - 1);
  if (!Shell_NotifyIconW(NIM_ADD, &icon)) throw E_FAIL;
  SetTimer(icon.hWnd, 1, longest, nullptr);
  MSG heard;
  while (GetMessageW(&heard, nullptr, 0, 0) > 0) {
    const bool isOver = heard.lParam == NIN_BALLOONTIMEOUT || heard.lParam == NIN_BALLOONUSERCLICK;
    if (heard.message == WM_TIMER || (heard.message == told && isOver)) break;
    DispatchMessageW(&heard);
  }
  Shell_NotifyIconW(NIM_DELETE, &icon);
}

void set(IPropertyStore& properties, const PROPERTYKEY& key, const wchar_t* text) {
  PROPVARIANT value;
  check(InitPropVariantFromString(text, &value));
  check(properties.SetValue(key, value));
}

/** Tells the task bar whose window it is: it would show it as the browser's, and pin an address that is gone. */
void adopt(HWND window, const wchar_t* command) {
  wchar_t icon[32768];
  wcscpy(icon + GetModuleFileNameW(nullptr, icon, std::size(icon) - 3), L",0");
  IPropertyStore* properties;
  check(SHGetPropertyStoreForWindow(window, IID_PPV_ARGS(&properties)));
  set(*properties, PKEY_AppUserModel_RelaunchDisplayNameResource, applicationName);
  set(*properties, PKEY_AppUserModel_RelaunchIconResource, icon);
  set(*properties, PKEY_AppUserModel_RelaunchCommand, command);
  // The task bar looks at the others when this one changes.
  set(*properties, PKEY_AppUserModel_ID, applicationId);
  properties->Release();
}

struct Windows {
  DWORD process;
  std::vector<HWND> found;
};

BOOL CALLBACK find(HWND window, LPARAM given) {
  auto& [wanted, found] = *reinterpret_cast<Windows*>(given);
  DWORD process;
  GetWindowThreadProcessId(window, &process);
  if (process == wanted && IsWindowVisible(window)) found.push_back(window);
  return TRUE;
}

void adoptWindow(const Words& words) {
  // The browser has yet to open it, and names itself once more a moment later.
  for (int i = 0; i < 10; i++, Sleep(1000)) {
    Windows windows{wcstoul(words[0], nullptr, 10), {}};
    EnumWindows(find, reinterpret_cast<LPARAM>(&windows));
    for (const HWND window : windows.found) adopt(window, words[1]);
  }
}

/** The window then joins the shortcut's place in the task bar. */
void nameShortcut(const Words& words) {
  IPersistFile* file;
  IPropertyStore* properties;
  check(CoCreateInstance(CLSID_ShellLink, nullptr, CLSCTX_INPROC_SERVER, IID_PPV_ARGS(&file)));
  check(file->Load(words[0], STGM_READWRITE));
  check(file->QueryInterface(IID_PPV_ARGS(&properties)));
  set(*properties, PKEY_AppUserModel_ID, applicationId);
  check(properties->Commit());
  check(file->Save(nullptr, TRUE));
}

struct Command {
  std::wstring name;
  size_t words;
  void (*run)(const Words&);
};

const Command commands[] = {
    {L"open-folder", 2, openFolder}, {L"open-files", 3, openFiles},     {L"save-file", 3, saveFile},
    {L"message", 3, message},        {L"notify", 2, notify},            {L"adopt-window", 2, adoptWindow},
    {L"name-shortcut", 1, nameShortcut},
};

}  // namespace

int wmain(int count, wchar_t** given) {
  try {
    check(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED | COINIT_DISABLE_OLE1DDE));
    for (const auto& [name, words, run] : commands)
      if (count > 1 && name == given[1] && count - 2 >= static_cast<int>(words)) {
        run(Words(given + 2, given + count));
        return 0;
      }
    fputs("Unknown command\n", stderr);
  } catch (HRESULT result) {
    fprintf(stderr, "Windows answers 0x%08lx\n", result);
  }
  return 1;
}
