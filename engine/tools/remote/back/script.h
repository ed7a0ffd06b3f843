#pragma once

namespace zelk::tools::remote {

// Finds what the command changed, tells of what it leaves there, and sends the rest as an archive in base64.
// Arguments: this run's stamp; how many runs and how many stamps follow; stamps that are spent; the earlier
// runs whose changes haven't come back, the oldest first, each a "b" where it is known how files stood here
// when it began, else an "n", and its stamp. It needs bash 4.4, git and GNU's find, tar and coreutils.
inline constexpr const char* kBringBackScript = R"script(set -u
export LC_ALL=C
own=$1 runs=$2 spent=$3
shift 3
while [ "$spent" -gt 0 ]; do
    rm -f -- ".git/$1"
    shift
    spent=$((spent - 1))
done
work=$(mktemp -d) || exit 1
trap 'rm -rf -- "$work"' EXIT
tell() { printf '%s\n' "$*" >&2; }
tell_path() { # a line for each, whatever it is called
    local text=${2//\\/\\\\}
    text=${text//$'\n'/\\n}
    tell "$1 ${text//$'\r'/\\r}"
}

main= root= covered=()
while [ "$runs" -gt 0 ]; do
    name=${1:1}
    if [ -e ".git/$name" ]; then
        [ -n "$main" ] || main=$name
        [ -n "$root" ] || [ "${1:0:1}" = n ] || root=$name
        # One that still runs may change more: it is looked at again the next time.
        process=$(cat ".git/$name")
        [ -n "$process" ] && [ -d "/proc/$process" ] || covered+=("$name")
    else
        tell "missing $name"
    fi
    shift
    runs=$((runs - 1))
done
[ -e ".git/$own" ] || exit 1
[ -n "$main" ] || main=$own
[ -n "$root" ] || root=$own
tell "root $root"

read_list() { # into $list
    list=()
    [ ! -s "$1" ] || mapfile -d '' -t list <"$1"
}
read_list .git/zelk-bring-back
roots=("${list[@]}")
read_list ".git/zelk-sent-${own#zelk-stamp-}"
declare -A sent=() seen=()
for path in "${list[@]}"; do [ -z "$path" ] || sent[x${path#./}]=1; done
under_root() {
    local each
    for each in "${roots[@]}"; do
        case $1 in "$each" | "$each"/*) return 0 ;; esac
    done
    return 1
}

# The files of a project: what git doesn't ignore, and what was sent. Of other repositories in it all but
# what is git's own.
[ -d .git/objects ] || git init -q
{
    git ls-files -z --others --cached --exclude-standard
    [ ! -f .git/zelk-pushed ] || cat .git/zelk-pushed
} | sort -zu >"$work/project"
grep -zv '/$' "$work/project" >"$work/files"
grep -z '/$' "$work/project" >"$work/folders"
export newer older
look() { # what of the files on standard input is newer than $newer, but not than $older
    xargs -0 -r bash -c '
        which=(-newer ".git/$newer" -o -cnewer ".git/$newer")
        but=(-false)
        [ -z "$older" ] || but=(-newer ".git/$older" -o -cnewer ".git/$older")
        find "${@/#/./}" '"$1"' \( -type f -o -type l \) \( "${which[@]}" \) ! \( "${but[@]}" \) \
            -printf "%s\t%T@\t%p\0" 2>/dev/null' zelk
}
project_files() {
    look '-maxdepth 0' <"$work/files"
    look '-name .git -prune -o' <"$work/folders"
}
root_files() { [ ${#roots[@]} -eq 0 ] || printf '%s\0' "${roots[@]}" | look ''; }
newer=$own older=
project_files >"$work/own-main"
root_files >"$work/own-root"
older=$own newer=$main
: >"$work/range-main"
[ "$main" = "$own" ] || project_files >"$work/range-main"
newer=$root
: >"$work/range-root"
[ "$root" = "$own" ] || root_files >"$work/range-root"

# What had to wait the last time. No link may lead to it.
: >"$work/args"
read_list .git/zelk-pending-back
if [ ${#list[@]} -gt 0 ]; then
    folders=()
    for path in "${list[@]}"; do
        case $path in */*) folders+=("${path%/*}") ;; *) folders+=(.) ;; esac
    done
    mapfile -d '' -t real < <(printf '%s\0' "${folders[@]}" |
        xargs -0 realpath -m -z --relative-to="$(pwd -P)" --)
    linked=0 index=0
    for path in "${list[@]}"; do
        if [ "${real[index]-}" = "${folders[index]}" ]; then
            printf '%s\0' "$path"
        else
            linked=$((linked + 1))
        fi
        index=$((index + 1))
    done >"$work/waited"
    xargs -0 -r -a "$work/waited" bash -c 'find "${@/#/./}" -maxdepth 0 \( -type f -o -type l \) \
        -printf "%s\t%T@\t%p\0" 2>/dev/null' zelk >"$work/args"
    [ "$linked" -eq 0 ] || tell "linked $linked"
fi

count=0 bytes=0 full=
take() {
    local line size path
    while IFS= read -r -d '' line; do
        size=${line%%$'\t'*} line=${line#*$'\t'}
        path=${line#*$'\t'} path=${path#./}
        case $1 in *-main) ! under_root "$path" || continue ;; esac
        case $1 in own-*) ;; *) [ -z "${sent[x$path]-}" ] || continue ;; esac
        [ -z "${seen[x$path]-}" ] || continue
        seen[x$path]=1
        if [ "$size" -gt @MOST_BYTES@ ]; then
            tell "skipped $size ${line%%$'\t'*}"
        elif [ -z "$full" ] && [ "$count" -lt @MOST_FILES@ ] && [ $((bytes + size)) -le @MOST_BYTES@ ]; then
            count=$((count + 1)) bytes=$((bytes + size))
            printf './%s\0' "$path"
        else
            full=1
            tell_path deferred "$path"
        fi
    done <"$work/$1"
}
for group in own-main own-root range-main range-root args; do take "$group"; done >"$work/kept"

if [ -s .git/zelk-pushed ]; then
    sort -zu .git/zelk-pushed | xargs -0 -r bash -c '
        for path; do [ -f "$path" ] || [ -L "$path" ] || printf "%s\0" "$path"; done' zelk >"$work/gone"
    while IFS= read -r -d '' path; do tell_path gone "$path"; done <"$work/gone"
fi

# Packed first, and sent when it is whole. What is written meanwhile has to wait.
state_of() {
    xargs -0 -r -a "$work/kept" bash -c 'find "$@" -maxdepth 0 -printf "%i %s %T@ %C@\t%p\0" 2>/dev/null' zelk |
        sort -z
}
for try in 1 2 3 4 5; do
    state_of >"$work/before"
    tar -czf "$work/archive" --no-recursion --hard-dereference --null -T "$work/kept" 2>/dev/null
    status=$?
    state_of >"$work/after"
    if cmp -s "$work/before" "$work/after"; then
        [ "$status" -eq 0 ] || exit 1
        break
    fi
    [ "$try" -lt 5 ] || exit 1
    comm -z -12 "$work/before" "$work/after" | cut -z -f 2- | sort -z >"$work/steady"
    sort -z "$work/kept" | comm -z -23 - "$work/steady" >"$work/moved"
    while IFS= read -r -d '' path; do
        [ ! -e "$path" ] || tell_path deferred "${path#./}"
    done <"$work/moved"
    mv "$work/steady" "$work/kept"
done
base64 "$work/archive" || exit 1
rm -f -- ".git/zelk-sent-${own#zelk-stamp-}"
for name in "${covered[@]}"; do tell "covered $name"; done
)script";

}  // namespace zelk::tools::remote
