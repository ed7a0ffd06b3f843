#pragma once

namespace zelk::tools::remote {

// Finds what the command changed, tells of what it leaves there, and sends the rest as an archive in base64.
// Arguments: this run's stamp; then the earlier runs whose changes haven't come back, the oldest first, each
// a "b" where it is known how files stood here when it began, else an "n", and its stamp. It needs bash 4.4,
// git and GNU's find, tar and coreutils.
inline constexpr const char* kBringBackScript = R"script(set -u
export LC_ALL=C
own=$1
shift
[ -e ".git/$own" ] || exit 1
work=$(mktemp -d) || exit 1
trap 'rm -rf -- "$work"' EXIT
tell() { printf '%s\n' "$*" >&2; }
tell_path() { # a line for each, whatever it is called
    local text=${2//\\/\\\\}
    text=${text//$'\n'/\\n}
    tell "$1 ${text//$'\r'/\\r}"
}

main= root= covered=()
for run; do
    name=${run:1}
    if [ -e ".git/$name" ]; then
        # The oldest by the clock here: the one that gave their order may have been set back.
        [ -n "$main" ] && [ ! ".git/$name" -ot ".git/$main" ] || main=$name
        if [ "${run:0:1}" = b ]; then
            [ -n "$root" ] && [ ! ".git/$name" -ot ".git/$root" ] || root=$name
        fi
        # One that still runs may change more: it is looked at again the next time.
        process=$(cat ".git/$name")
        [ -n "$process" ] && [ -d "/proc/$process" ] || covered+=("$name")
    else
        tell "missing $name"
    fi
done
# Older ones that nobody asks for are spent. A newer one is that of a run beside this one.
for stamp in .git/zelk-stamp-*; do
    case " $* " in *"${stamp#.git/} "*) continue ;; esac
    [ "$stamp" = ".git/$own" ] || [ "$stamp" -nt ".git/$own" ] || rm -f -- "$stamp"
done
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

# One look at all files: which are there, which are newer than this run's start, and which only newer than that
# of an earlier run.
[ -d .git/objects ] || git init -q
: >"$work/all" >"$work/own" >"$work/range"
find . -name .git -prune -o \( -type f -o -type l \) -fprintf "$work/all" '%P\0' \
    \( \( -newer ".git/$own" -o -cnewer ".git/$own" \) -fprintf "$work/own" '%P\0' \
    -o \( -newer ".git/$main" -o -cnewer ".git/$main" \) -fprintf "$work/range" '%P\0' \) 2>/dev/null
[ -f .git/zelk-pushed ] || : >.git/zelk-pushed # sorted, as it came
project() { # of those on standard input what git doesn't ignore, and what was sent
    sort -zu >"$work/names"
    [ -s "$work/names" ] || return
    git check-ignore --no-index -z --stdin <"$work/names" 2>/dev/null | sort -z |
        comm -z -23 - .git/zelk-pushed | comm -z -23 "$work/names" -
}
look() { # their sizes and times
    xargs -0 -r bash -c 'find "${@/#/./}" -maxdepth 0 \( -type f -o -type l \) -printf "%s\t%T@\t%p\0" 2>/dev/null' zelk
}
project <"$work/own" | look >"$work/own-main"
project <"$work/range" | look >"$work/range-main"
: >"$work/own-root" >"$work/range-root"
for each in "${roots[@]}"; do
    find "./$each" \( -type f -o -type l \) \
        \( \( -newer ".git/$own" -o -cnewer ".git/$own" \) -fprintf "$work/new" '%s\t%T@\t%p\0' \
        -o \( -newer ".git/$root" -o -cnewer ".git/$root" \) -fprintf "$work/older" '%s\t%T@\t%p\0' \) 2>/dev/null
    cat "$work/new" >>"$work/own-root"
    cat "$work/older" >>"$work/range-root"
done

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
    project <"$work/waited" | look >"$work/args"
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

sort -z "$work/all" | comm -z -23 .git/zelk-pushed - >"$work/gone"
while IFS= read -r -d '' path; do tell_path gone "$path"; done <"$work/gone"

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
