/* What the tests ask of `ps`: the number, the parent and the command line of all processes. */
#include <windows.h>

#include <fcntl.h>
#include <io.h>
#include <stdio.h>
#include <tlhelp32.h>
#include <winternl.h>

static void print(const PROCESSENTRY32W* entry) {
  const HANDLE process = OpenProcess(PROCESS_QUERY_INFORMATION | PROCESS_VM_READ, FALSE, entry->th32ProcessID);
  PROCESS_BASIC_INFORMATION found = {0};
  PEB peb = {0};
  RTL_USER_PROCESS_PARAMETERS parameters = {0};
  static wchar_t words[32768];
  static char text[3 * 32768];
  memset(words, 0, sizeof words);
  if (process && !NtQueryInformationProcess(process, ProcessBasicInformation, &found, sizeof found, 0) &&
      ReadProcessMemory(process, found.PebBaseAddress, &peb, sizeof peb, 0) &&
      ReadProcessMemory(process, peb.ProcessParameters, &parameters, sizeof parameters, 0))
    ReadProcessMemory(process, parameters.CommandLine.Buffer, words, parameters.CommandLine.Length, 0);
  WideCharToMultiByte(CP_UTF8, 0, words, -1, text, sizeof text, 0, 0);
  printf("%lu %lu %s\n", entry->th32ProcessID, entry->th32ParentProcessID, text);
  if (process) CloseHandle(process);
}

int main() {
  _setmode(1, _O_BINARY);
  const HANDLE all = CreateToolhelp32Snapshot(TH32CS_SNAPPROCESS, 0);
  PROCESSENTRY32W entry = {.dwSize = sizeof entry};
  for (BOOL more = Process32FirstW(all, &entry); more; more = Process32NextW(all, &entry)) print(&entry);
  return 0;
}
